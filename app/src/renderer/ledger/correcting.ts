/** Asks before the person corrects an entry to which something else belongs, such as a document. */
import { ASK_THE_OWNER, disagreement } from '../../core/ledger/sources'
import type { EntryDraft } from '../../core/ledger/warnings'
import { api, confirmBox, existing, isAccountantsCopy, mayPostDespite } from '../frame'

/**
 * Whether an entry may be corrected. If it belongs to a document, the person has to confirm that the document will not
 * change.
 */
export async function mayCorrect(entry: { source: string; memo: string }): Promise<boolean> {
  const warning = disagreement(entry)
  if (!warning) return true
  const advice = isAccountantsCopy() ? `${warning} ${ASK_THE_OWNER}` : warning
  const question = `This entry was made by a document: ${entry.memo}.\n\nIt can be corrected here. ${advice}`
  return confirmBox(question, { yes: 'Correct it all the same', danger: true })
}

/** Asks about what belongs to the entry and will not follow this correction. */
export async function askAboutTheRest(correction: EntryDraft): Promise<void> {
  const warnings = await api('entry:check', correction)
  const behind = warnings.filter(({ key }) => key === 'stays_behind')
  if (await mayPostDespite(behind.map(({ message, detail }) => `${message} ${detail}`))) return
  throw new Error('Nothing was posted.')
}

interface Typed {
  date: string
  memo: string
  lines: { accountId: number; debit: number; credit: number; memo: string }[]
}

/** Whether a correction would only post an entry again as it is. */
export async function saysTheSame(id: number, typed: Typed, reverseOn: string | null): Promise<boolean> {
  const entry = existing(await api('entries:get', { id }), 'entry')
  const posted = entry.lines.map((line) => [line.account_id, line.debit_cents, line.credit_cents, line.memo])
  const lines = typed.lines.map((line) => [line.accountId, line.debit, line.credit, line.memo])
  const isOnItsDay = typed.date === (reverseOn ?? typed.date)
  return isOnItsDay && typed.memo === entry.memo && JSON.stringify(lines) === JSON.stringify(posted)
}
