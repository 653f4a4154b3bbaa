/** The dialog that reverses an entry with an opposite one. Both stay in the books. */
import type { EntryView } from '../../core/ledger/journal'
import { api, form, html, mendingDate } from '../frame'

export async function reverseForm({ id, source, entry_date, mendOn }: EntryView): Promise<void> {
  const date = await mendingDate(entry_date, mendOn)
  const closesYear = source === 'year_end'
  await form({
    title: `Reverse entry #${id}`,
    body: html`<p>${
      closesYear
        ? 'The year is open again then, and can be closed anew. Date the reversal inside that year, so that no other year has a part in it.'
        : 'Nothing is deleted: the same lines are posted once more, with debit and credit exchanged. From that day on the two come to nothing.'
    }</p>
      ${source === 'import' && html`<p>Reversed on its own day, the bank's row waits for review again. If only the account was wrong, press “Correct” instead.</p>`}
      ${date}`,
    yes: 'Reverse it',
    isDanger: true,
    submit: () => api('entries:reverse', { id, date: date.value, keepsJob: true }),
    done: closesYear ? 'Reversed. The year can be closed anew.' : 'Reversed.',
  })
}
reverseForm.comesTo = 'entries:reverse' as const
