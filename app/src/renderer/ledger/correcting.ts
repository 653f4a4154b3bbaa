/** Asks before the person corrects an entry that belongs to a document. */
import { disagreement } from '../../core/ledger/sources'
import { confirmBox } from '../frame'

/**
 * Whether an entry may be corrected. If it belongs to a document, the person has to confirm that the document will not
 * change.
 */
export async function mayCorrect(entry: { source: string; memo: string }): Promise<boolean> {
  const warning = disagreement(entry)
  if (!warning) return true
  const question = `This entry was made by a document: ${entry.memo}.\n\nIt can be corrected here. ${warning}`
  return confirmBox(question, { yes: 'Correct it all the same', danger: true })
}
