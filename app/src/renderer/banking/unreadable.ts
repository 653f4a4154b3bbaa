/** Tells what a feed has brought and nobody could read, so that it can be entered by hand. */
import type { Answer } from '../../api'
import { html, modal, table } from '../frame'

type Unreadable = Answer<'bank:sync'>['skipped']['unreadable']

/** Nothing opens when all could be read. */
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
