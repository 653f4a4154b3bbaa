/**
 * Posts a pay run as one entry, and stores the figures of every line as they were paid. Reversing that entry makes the
 * run void.
 */
import { now } from '../../dates'
import { textOf } from '../../input'
import { pickAccount } from '../../ledger/accounts'
import { type Books, transact, update } from '../../ledger/books'
import { existingEntry, type LineRequest, postEntry, reverseEntry } from '../../ledger/journal'
import { checkPaysOut } from '../../trade/accounts'
import { takingBackOf } from '../../trade/voiding'
import { keepUnpaid } from './changed-hours'
import { existingPayRun } from './pay-runs'
import { postingAccount } from './posting-accounts'
import { checkWithheld } from './run-lines'
import { type FrozenPayLine, getPayRun, type PayRunLine, type PayRunView } from './run-view'

export interface PostingOptions {
  runId: number
  /** The account the money leaves, in place of the usual one. */
  payFromCode?: string | null
  memo?: string | null
}

interface PostedPayRun {
  entryId: number
  runId: number
  /** What left the bank. */
  cash: number
}

/** What a person sees before posting a run: its totals, how many people it pays, and on which day. */
export function whatItPays(db: Books, runId: number) {
  const { totals, lines, payDate } = getPayRun(db, runId)
  return { ...totals, people: new Set(lines.map(({ workerId }) => workerId)).size, payDate }
}

export const postPayRun = (db: Books, { runId, payFromCode, memo }: PostingOptions): PostedPayRun =>
  transact(db, () => {
    const run = getPayRun(db, runId)
    if (run.status !== 'draft') throw new Error('That pay run has already been posted')
    if (!run.lines.length) throw new Error('There is nothing on this pay run to post')
    // The worker's rate may have been lowered since the line was written.
    if (run.remit === 'self') for (const { withheld, pay } of run.lines) checkWithheld(withheld, pay.gross)

    const entryId = postEntry(
      db,
      {
        date: run.payDate,
        memo: textOf(memo ?? run.memo).trim() || `Pay run ${run.periodStart} to ${run.periodEnd}`,
        lines: entryLines(db, run, payFromCode),
      },
      { source: 'payroll' },
    )
    keepUnpaid(db, run.id)
    for (const line of run.lines) freeze(db, line, run)
    update(db, 'pay_runs', run.id, { status: 'posted', entry_id: entryId, posted_at: now() })
    return { entryId, runId: run.id, cash: run.totals.cash }
  })

/** The run's postings, each with its account. Amounts of 0 are left out. */
function entryLines(db: Books, { postings, settings }: PayRunView, payFromCode?: string | null): LineRequest[] {
  const bank = payFromCode
    ? pickAccount(db, [payFromCode], 'the account the money leaves')
    : postingAccount(db, 'payFromCode', settings)
  checkPaysOut(db, bank)
  return postings
    .map(({ account, cents }) => {
      if (typeof account === 'object') return { accountId: account.id, cents }
      const { id } = account === 'payFromCode' ? bank : postingAccount(db, account, settings)
      return { accountId: id, cents }
    })
    .filter(({ cents }) => cents !== 0)
    .map(({ accountId, cents }) => (cents > 0 ? { accountId, debit: cents } : { accountId, credit: -cents }))
}

function freeze(db: Books, line: PayRunLine, { settings }: PayRunView): void {
  const { pay, burden, ytdBefore, loaded, net } = line
  const frozen: FrozenPayLine = { pay, burden, ytdBefore, loaded, net, settingsUsed: settings }
  update(db, 'pay_run_lines', line.id, { frozen_json: JSON.stringify(frozen) })
}

interface TakingBack {
  id: number
  /** The date of the reversal; if left out, that of the run's entry while it is open. */
  date?: string | null
}

/** Reverses a posted run, and returns the id of the reversal. The run is then void, and its hours can be paid again. */
export function voidPayRun(db: Books, { id, date }: TakingBack): number {
  const { status, entryId, periodStart, periodEnd } = existingPayRun(db, id)
  if (status === 'void') throw new Error('That pay run was taken back already')
  if (entryId === null) throw new Error('That pay run has not been posted. Throw it away instead.')
  const { entry_date: posted } = existingEntry(db, entryId)
  return reverseEntry(db, entryId, takingBackOf(db, `pay run ${periodStart} to ${periodEnd}`, posted, { date }))
}
