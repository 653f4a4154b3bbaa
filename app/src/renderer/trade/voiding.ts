/** Voiding a document: its entry is reversed, and the document stays in its list. */
import { dateField, form, html, money, today } from '../frame'
import type { Payment } from './settled'

/** The field for the date of the reversal: today, or the document's date if that is later. */
export const voidingDate = (dated: string) =>
  dateField('Date of the reversal', dated > today() ? dated : today(), {
    hint:
      dated < today() &&
      `It counts until that day. If it was a mistake from the beginning, type its own date, ${dated}.`,
  })

/** The dialog that voids a payment, for example one that was recorded for the wrong document. */
export async function takeBackForm(
  { paid_date, amount_cents }: Payment,
  { document, submit }: { document: 'invoice' | 'bill'; submit(date: string): Promise<number> },
): Promise<void> {
  const date = voidingDate(paid_date)
  await form({
    title: `Take back the payment of ${money(amount_cents)}`,
    body: html`<p>The ${document} is owed again. No money moves: this only puts the books right.</p> ${date}`,
    yes: 'Take it back',
    isDanger: true,
    submit: () => submit(date.value),
    done: `Taken back. The ${document} is owed again.`,
  })
}
