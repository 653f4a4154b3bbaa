/** Rows of a list that can be ticked. What is ticked belongs to the rows, wherever the list is scrolled to. */
import { html, type Markup } from '../core/html'
import { whenDrawn } from './dom'
import { follow } from './live'

export function ticks<Row>(rows: readonly Row[], ticked: readonly Row[] = rows) {
  const chosen = new Set(ticked)
  return {
    /** In the order of the rows. */
    get ticked(): Row[] {
      return rows.filter((row) => chosen.has(row))
    },

    /** The box of a row, named for those who hear the page. */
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
