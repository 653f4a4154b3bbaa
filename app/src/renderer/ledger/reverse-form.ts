/** The dialog that takes back the entry which closed a year. Such an entry is never corrected: the year is closed anew. */
import type { EntryView } from '../../core/ledger/journal'
import { api, dateField, form, html } from '../frame'

export async function reverseForm({ id, entry_date }: EntryView): Promise<void> {
  const date = dateField('Date of the reversal', entry_date)
  await form({
    title: `Reverse entry #${id}`,
    body: html`<p>The year is open again then, and can be closed anew. Date the reversal inside that year, so that no other
        year has a part in it.</p>
      ${date}`,
    yes: 'Reverse it',
    isDanger: true,
    submit: () => api('entries:reverse', { id, date: date.value }),
    done: 'Reversed. The year can be closed anew.',
  })
}
reverseForm.comesTo = 'entries:reverse' as const
