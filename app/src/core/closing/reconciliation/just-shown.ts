/** Finds the ticks with which a statement balances by the bank's own rows, or comes closer to that. */
import { toldBy } from '../../banking/bank-rows'
import { isMistake, isStanding } from '../../banking/matching/entries'
import { type Books, value } from '../../ledger/books'
import { plainMoney, sumOf } from '../../ledger/money'
import type { Facts, Finding } from './findings'
import { type ReconcilableLine, reconcilableLines } from './reconciliations'

/** What the bank has shown since the last statement, if this one comes closer to its balance with just that. */
export function justShown(db: Books, facts: Facts): Finding[] {
  const just = closestTo(db, facts)
  if (!just || just.out >= Math.abs(facts.difference) || !changesSeveral(db, facts, just.lines)) return []
  const { lines, out } = just
  const ticks = [...lines, ...comingToNothing(db, facts)]
  const are = `the ${lines.length} transactions that your bank has shown`
  return [
    {
      kind: 'just_shown',
      confidence: out ? 'medium' : 'high',
      amount: null,
      message: out ? `With just ${are}, this is out by ${plainMoney(out)}.` : `This balances with just ${are}.`,
      fix: out
        ? 'Press “Tick just these”. Then find that difference.'
        : 'Press “Tick just these”. If anything else should have been there by now, you are asked about it once you finish.',
      lineIds: [...new Set(ticks.map(({ line_id }) => line_id))],
    },
  ]
}

/** The lines that the bank has shown, and by how much the statement is out with them. */
function closestTo(
  db: Books,
  { reconciliation, since }: Facts,
): { lines: ReconcilableLine[]; out: number } | undefined {
  const { id, opening_cents, closing_cents } = reconciliation
  const shown = reconcilableLines(db, id, {}, { isWanted: IS_SHOWN, values: { since } })
  if (!shown.length) return undefined
  // On the first statement, the earliest line may be what the books began with.
  const [first] = since ? [] : reconcilableLines(db, id, { limit: 1 }, { isWanted: `NOT (${IS_TAKEN_BACK})` })
  const withFirst = first ? [first, ...shown.filter(({ line_id }) => line_id !== first.line_id)] : shown
  const [closest] = [shown, withFirst]
    .map((lines) => ({ lines, out: Math.abs(closing_cents - opening_cents - sumOf(lines, ({ effect }) => effect)) }))
    .sort((one, other) => one.out - other.out)
  return closest
}

/** Whether more than one tick differs from these lines. A single wrong one is found without the bank's rows too. */
function changesSeveral(db: Books, { reconciliation: { id } }: Facts, lines: ReconcilableLine[]): boolean {
  const ticked = value<number>(db, 'SELECT COUNT(*) FROM cleared_lines WHERE reconciliation_id = ?', id) ?? 0
  const right = lines.filter(({ cleared }) => cleared).length
  return lines.length + ticked - 2 * right > 1
}

/** Whether the bank has shown a line on some days, in SQL. */
const isShownOn = (days: string): string => `entry_id IN (
  SELECT told.id FROM bank_rows r JOIN journal_entries told ON told.id IN ${toldBy('r')}
  WHERE r.account_id = @account_id AND txn_date ${days})`

const IS_SHOWN = isShownOn('<= @statement_date AND txn_date > @since')

/** What was on an earlier statement is posted anew where somebody corrects it later. Its reversal takes back what was ticked there. */
const IS_SHOWN_BEFORE = isShownOn('<= @since')

/** Whether an entry is one that was corrected or taken back as a mistake by then, or its reversal, in SQL. No bank shows these. */
const IS_TAKEN_BACK = `EXISTS (
  SELECT 1 FROM journal_entries back JOIN journal_entries wrong ON wrong.id = back.reverses_id
  WHERE (back.reverses_id = e.id OR back.id = e.id) AND back.entry_date <= @statement_date
    AND (${isMistake('back', 'wrong')} OR EXISTS (SELECT 1 FROM journal_entries WHERE replaces = wrong.id)))
  AND NOT ${isStanding('e')}`

/** What was taken back, and so comes to nothing together. */
const comingToNothing = (db: Books, { reconciliation: { id }, since }: Facts): ReconcilableLine[] =>
  [`${IS_TAKEN_BACK} OR ${IS_SHOWN_BEFORE}`, IS_TAKEN_BACK]
    .map((isWanted) => reconcilableLines(db, id, {}, { isWanted, values: { since } }))
    .find((lines) => sumOf(lines, ({ effect }) => effect) === 0) ?? []
