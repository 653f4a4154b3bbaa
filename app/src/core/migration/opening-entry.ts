/**
 * The entry that a company comes over with. It gives every account its balance but the two that the open invoices and bills
 * build up themselves when they are posted, and takes back what those post to the accounts that hold them meanwhile.
 */
import type { AccountType } from '../ledger/accounts'
import { debitOf, type LineRequest } from '../ledger/journal'
import { sumOf } from '../ledger/money'
import type { AccountPlan } from './planned-accounts'
import type { Balances } from './planned-balances'
import type { Owed } from './planned-documents'

export interface Opening {
  lines: LineRequest[]
  /** The codes of the accounts that only the import needs; null for one that it does not. */
  holding: { revenue: string | null; expense: string | null; suspense: string | null }
  /** Cents that the trial balance and the documents do not explain. They are on the suspense account. */
  unexplained: number
}

const BROUGHT_IN = 'Opening balances brought in'

export function planOpening(plan: AccountPlan, balances: Balances, receivables: Owed, payables: Owed): Opening {
  const hold = (type: AccountType, name: string, code: string, band = Number(code)) =>
    plan.add({ code: plan.takeCode([code], band), name, type }).code
  const revenue = receivables.documents.length > 0 ? hold('revenue', BROUGHT_IN, '4900') : null
  const expense = payables.documents.length > 0 ? hold('expense', BROUGHT_IN, '5900') : null

  const lines = balanceLines(balances)
  if (revenue && receivables.openingTotal > 0) {
    lines.push({ code: revenue, debit: receivables.openingTotal, memo: 'Open invoices brought in from QuickBooks' })
  }
  if (expense && payables.openingTotal > 0) {
    lines.push({ code: expense, credit: payables.openingTotal, memo: 'Unpaid bills brought in from QuickBooks' })
  }

  const gap = sumOf(lines, ({ debit = 0, credit = 0 }) => credit - debit)
  // Equal differences on both sides leave no gap, and are two all the same.
  const differences = gap === 0 ? [receivables.difference, -payables.difference].filter(Boolean) : [gap]
  const suspense = differences.length > 0 ? hold('asset', SUSPENSE, '1999', 1900) : null
  const memo = 'Difference between the trial balance and the open documents'
  lines.push(...differences.map((cents) => ({ code: suspense, ...debitOf(cents), memo })))
  return { lines, holding: { revenue, expense, suspense }, unexplained: Math.max(0, ...differences.map(Math.abs)) }
}

export const SUSPENSE = 'Opening difference (needs review)'

function balanceLines(balances: Balances): LineRequest[] {
  return [...balances]
    .filter(([{ role }, { debit, credit }]) => !role && debit !== credit)
    .map(([{ code, name }, { debit, credit }]) => ({ code, ...debitOf(debit - credit), memo: name }))
}
