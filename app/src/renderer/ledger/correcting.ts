/** Asks before an entry is corrected to which something else belongs, such as a document, or before the same is posted again. */
import type { EntryView } from '../../core/ledger/journal'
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
export const saysTheSame = async (id: number, typed: Typed, reverseOn: string | null): Promise<boolean> =>
  typed.date === (reverseOn ?? typed.date) && isPostedAs(typed, existing(await api('entries:get', { id }), 'entry'))

const isPostedAs = (typed: Typed, { memo, lines }: EntryView): boolean => {
  const posted = lines.map((line) => [line.account_id, line.debit_cents, line.credit_cents, line.memo])
  const own = typed.lines.map((line) => [line.accountId, line.debit, line.credit, line.memo])
  return typed.memo === memo && JSON.stringify(own) === JSON.stringify(posted)
}

/** Asks before the same is posted once more, such as a day's takings. Warnings in the form are easily overlooked. */
export async function askIfPosted(typed: Typed): Promise<void> {
  const found = await api('entry:check', typed)
  const alike = found.flatMap(({ key, entryIds = [] }) => (key === 'possible_duplicate' ? entryIds : []))
  const entries = await Promise.all(alike.slice(0, ALIKE_MAX).map((id) => api('entries:get', { id })))
  const twin = entries.find((entry) => entry?.entry_date === typed.date && isPostedAs(typed, entry))
  const doubts = twin ? [`Entry #${twin.id} of that day is the same in every line.`] : []
  if (!(await mayPostDespite(doubts))) throw new Error('Nothing was posted.')
}

const ALIKE_MAX = 50
