/** Lists transactions from a feed that could not be read, so that the person can enter them by hand. */
import type { Answer } from '../../api'
import { html, modal, table } from '../frame'

type Unreadable = Answer<'bank:sync'>['skipped']['unreadable']

/** Opens the list, unless it is empty. */
export async function tellUnreadable(unreadable: Unreadable): Promise<void> {
  if (!unreadable.length) return
  await modal(() => ({
    title: 'Not everything could be read',
    body: html`<p>These did not come in. Look them up by their number, and enter them by hand.</p>
      ${table({
        label: 'Not read',
        rows: unreadable,
        columns: [
          { head: 'Number', class: 'mono', cell: ({ id }) => id || '(none)' },
          { head: 'Why', cell: ({ why }) => why },
        ],
      })}`,
  }))
}
