/** Asks before the entry of a document is corrected by itself. */
import { disagreement } from '../../core/ledger/sources'
import { confirmBox } from '../frame'

/** Whether an entry may be corrected: that of a document only by somebody who knows that the document stays as it was. */
export async function mayCorrect(entry: { source: string; memo: string }): Promise<boolean> {
  const warning = disagreement(entry)
  if (!warning) return true
  const question = `This entry was made by a document: ${entry.memo}.\n\nIt can be corrected here. ${warning}`
  return confirmBox(question, { yes: 'Correct it all the same', danger: true })
}
