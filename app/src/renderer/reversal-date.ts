/** The dates that are proposed for taking something back. */
import { today } from '../core/dates'
import { apiIfMay } from './rights'
import { dateField } from './typed-fields'

const CAPTION = 'Date of the reversal'

/**
 * For what was recorded by mistake, such as a payment. On its own day, the month comes out right, and a bank row that
 * was matched with it waits for review again. `mendOn` is that day as long as it is open.
 */
export const mendingDate = (dated?: string, mendOn?: string) =>
  dateField(CAPTION, mendOn, { hint: mendOn === dated && 'On its own day, it is as if it had never been.' })

/** For a document. It was valid until it is voided, so this proposes today, or the document's date if that is later. */
export async function voidingDate(dated: string) {
  const closedThrough = (await apiIfMay('lock:get')) ?? ''
  const fromTheBeginning =
    dated > closedThrough
      ? `If it was a mistake from the beginning, type its own date, ${dated}.`
      : `Its own date, ${dated}, is in a closed period.`
  return dateField(CAPTION, dated > today() ? dated : today(), {
    hint: dated < today() && `It counts until that day. ${fromTheBeginning}`,
  })
}
