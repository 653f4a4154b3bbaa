/**
 * Plans the entries with the opening balances of an imported company. Receivables and payables get theirs from the open
 * invoices and bills, which are posted as documents. Their other sides go to two temporary accounts, which these
 * entries bring back to zero.
 */
import type { AccountType } from '../ledger/accounts'
import { debitOf, type LineRequest, type PostingRequest } from '../ledger/journal'
import { sumOf } from '../ledger/money'
import { UNPAID_MEMO } from '../ledger/opening-balances'
import type { OpenItem } from './exported/open-items-report'
import type { AccountPlan, PlannedAccount } from './planned-accounts'
import type { Balances } from './planned-balances'
import type { Owed } from './planned-documents'
import type { DutyPlan } from './planned-duties'

export interface Opening {
  /** One entry for each earlier year with unpaid documents. */
  yearEnds: PostingRequest[]
  lines: LineRequest[]
  /** The numbers of accounts that exist only for the import; null where one is not needed. */
  holding: { revenue: string | null; expense: string | null; suspense: string | null }
  /** The difference between the trial balance and the documents, in cents. It is on the suspense account. */
  unexplained: number
}

const BROUGHT_IN = 'Opening balances brought in'

/** The open documents, and the cutover date. */
interface OpenThen {
  receivables: Owed
  payables: Owed
  cutover: string
}

export function planOpening(plan: AccountPlan, balances: Balances, open: OpenThen, duties: DutyPlan): Opening {
  const { receivables, payables } = open
  const hold = (type: AccountType, code: string) =>
    plan.add({ code: plan.takeCode([code], Number(code)), name: BROUGHT_IN, type, role: 'holding' }).code
  const isNeeded = ({ documents, credits }: Owed) => documents.length + credits.length > 0
  const revenue = isNeeded(receivables) ? hold('revenue', '4900') : null
  const expense = isNeeded(payables) ? hold('expense', '5900') : null

  const years = leftUnpaid(open)
  const earlier = { invoices: sumOf(years, ({ invoices }) => invoices), bills: sumOf(years, ({ bills }) => bills) }
  const retained = years.length > 0 ? duties.accountFor('retainedEarnings') : null
  const yearEnds = years.map(({ year, invoices, bills }) => ({
    date: `${year}-12-31`,
    memo: `${UNPAID_MEMO} ${year}`,
    lines: [
      { code: revenue, ...debitOf(invoices) },
      { code: expense, ...debitOf(-bills) },
      { code: retained?.code, ...debitOf(bills - invoices) },
    ].filter(({ debit, credit }) => debit || credit),
  }))

  const posted: [PlannedAccount, cents: number][] = []
  if (retained) posted.push([retained, earlier.bills - earlier.invoices])
  if (receivables.openingTax > 0) posted.push([duties.accountFor('salesTax'), -receivables.openingTax])
  const lines = balanceLines(balances, posted)
  const invoices = receivables.openingTotal - receivables.openingTax - receivables.openingCredits - earlier.invoices
  if (revenue && invoices !== 0) {
    lines.push({ code: revenue, ...debitOf(invoices), memo: 'Open invoices brought in from QuickBooks' })
  }
  const bills = payables.openingTotal - payables.openingCredits - earlier.bills
  if (expense && bills !== 0) {
    lines.push({ code: expense, ...debitOf(-bills), memo: 'Unpaid bills brought in from QuickBooks' })
  }

  const gap = sumOf(lines, ({ debit = 0, credit = 0 }) => credit - debit)
  // Equal differences in receivables and payables cancel out, but both still have to be shown.
  const differences = gap === 0 ? [receivables.difference, -payables.difference].filter(Boolean) : [gap]
  const suspense =
    differences.length > 0
      ? plan.add({ code: plan.takeCode(['1999'], 1900), name: SUSPENSE, type: 'asset', role: 'suspense' }).code
      : null
  const memo = 'Difference between the trial balance and the open documents'
  lines.push(...differences.map((cents) => ({ code: suspense, ...debitOf(cents), memo })))
  const unexplained = Math.max(0, ...differences.map(Math.abs))
  return { yearEnds, lines, holding: { revenue, expense, suspense }, unexplained }
}

export const SUSPENSE = 'Opening difference (needs review)'

/**
 * The unpaid invoices and bills of each earlier year, less its credits. They are posted at their own dates, and so count
 * again as income and expenses of those years. The trial balance already has them in retained earnings.
 */
function leftUnpaid({ receivables, payables, cutover }: OpenThen) {
  const yearOf = ({ date }: OpenItem) => date.slice(0, 4)
  const earlier = ({ documents, credits }: Owed) =>
    [
      ...documents.map((document) => ({ year: yearOf(document), cents: document.amount - document.tax })),
      ...credits.map((credit) => ({ year: yearOf(credit), cents: -credit.amount })),
    ].filter(({ year }) => year < cutover.slice(0, 4))
  const [invoices, bills] = [earlier(receivables), earlier(payables)]
  const sumIn = (amounts: { year: string; cents: number }[], year: string) =>
    sumOf(amounts, (amount) => (amount.year === year ? amount.cents : 0))
  return [...new Set([...invoices, ...bills].map(({ year }) => year))]
    .sort()
    .map((year) => ({ year, invoices: sumIn(invoices, year), bills: sumIn(bills, year) }))
    .filter(({ invoices, bills }) => invoices !== 0 || bills !== 0)
}

/**
 * The lines that give each account its balance, less what the documents and the year-end entries have posted there
 * already.
 */
function balanceLines(balances: Balances, posted: [PlannedAccount, cents: number][]): LineRequest[] {
  const due = new Map(
    [...balances].filter(([{ role }]) => !role).map(([account, { debit, credit }]) => [account, debit - credit]),
  )
  for (const [account, cents] of posted) due.set(account, (due.get(account) ?? 0) - cents)
  return [...due]
    .filter(([, cents]) => cents !== 0)
    .map(([{ code, name }, cents]) => ({ code, ...debitOf(cents), memo: name }))
}
