/** Checkboxes for the rows of a list. The ticks are kept while rows scroll out of sight. */
import { html, type Markup } from '../core/html'
import { whenDrawn } from './dom'
import { follow } from './live'

export function ticks<Row>(rows: readonly Row[], ticked: readonly Row[] = rows) {
  const chosen = new Set(ticked)
  return {
    get ticked(): Row[] {
      return rows.filter((row) => chosen.has(row))
    },

    /** The checkbox of a row. `name` is for screen readers. */
    box: (row: Row, name: string): Markup =>
      html`<input type="checkbox" aria-label="${name}" ${chosen.has(row) && 'checked'} ${whenDrawn<HTMLInputElement>(
        (box) =>
          box.addEventListener('change', () => {
            if (box.checked) chosen.add(row)
            else chosen.delete(row)
            follow()
          }),
      )}>`,
  }
}
