/**
 * The sales tax return. The tax of each document is worked out and summed, not read from the journal. The result is
 * then compared with the balance of the sales tax account.
 */
import { addDays } from '../dates'
import { periodFrom } from '../input'
import { type AccountRow, accountByCode } from '../ledger/accounts'
import { type Books, row, rows, value } from '../ledger/books'
import { IS_OPENING, openingBalance } from '../ledger/opening-balances'
import { codeIfAny } from '../ledger/own-accounts'
import { FIRST_DATE, LAST_DATE } from '../ledger/ranges'
import { stemsFrom, TAKES_BACK } from '../ledger/replacements'
import { SOURCES } from '../ledger/sources'
import { balanceBefore } from '../ledger/totals'
import { stoodOn } from '../trade/voiding'
import type { CreditKind } from './credit-notes'
import { CREDIT_SUMS } from './credit-totals'
import { documentTotals, INVOICE_SUMS, type LineSums, TAX } from './totals'

export interface TaxPeriodInput {
  from: string
  to: string
  payableCode?: string | null
}

export interface TaxFigures {
  /** The amount before tax, taxable and exempt. */
  gross: number
  taxable: number
  exempt: number
  tax: number
}

export interface TaxedInvoice extends TaxFigures {
  id: number
  number: string
  date: string
  customer: string
  rateBp: number
}

export interface TaxedCredit extends TaxedInvoice {
  kind: CreditKind
  reason: string
}

/** A document of an earlier period that was voided in this one, on its `date`. A credit note's amounts are negative. */
export interface VoidedDocument extends Omit<TaxedCredit, 'kind'> {
  kind: CreditKind | 'invoice'
}

export interface RateGroup extends TaxFigures {
  rateBp: number
  invoices: number
  /** The number of credit notes; missing where there are none. */
  credits?: number
}

/**
 * The return on an accrual basis: tax counts when the invoice is issued. A document that is voided in a later period
 * stays in the return of its own, which has been filed, and is taken off in the period of the voiding.
 */
export function salesTaxReport(db: Books, period: TaxPeriodInput) {
  const { from, to } = period
  const payable = payableOf(db, period)
  const invoices = taxedInvoices(db, period)
  const credits = taxedCredits(db, period)
  const voided = voidedDocuments(db, period)
  const charged = sumFigures(invoices)
  const credited = sumFigures(credits)
  const totals = sumFigures([charged], [credited, ...voided])
  const { debits: remitted, credits: creditedInPeriod } = otherMovement(db, payable, { from, to })
  const tieBack = tieBackOf(db, payable, to)
  return {
    basis: 'accrual' as const,
    from,
    to,
    payable: { code: payable.code, name: payable.name, balance: tieBack.ledger },
    rows: invoices,
    creditRows: credits,
    voidedRows: voided,
    byRate: byRate(invoices, credits, voided),
    charged: { invoices: invoices.length, ...charged },
    credited: { notes: credits.length, ...credited },
    totals: { invoices: invoices.length, credits: credits.length, ...totals },
    remitted,
    creditedInPeriod,
    broughtInPeriod: tieBack.broughtIn - broughtIn(db, payable, addDays(from, -1) ?? from),
    due: totals.tax,
    ...takingsWithoutInvoice(db, payable, period),
    tieBack,
  }
}

/**
 * The program's own entries, apart from those that may hold takings: of a bank statement, of banked cash, of a till's
 * file, and what is posted every month. What takes an entry back counts as that entry does.
 */
const NO_TAKINGS = SOURCES.filter((source) => !['import', 'deposit', 'iif', 'recurring', 'reversal'].includes(source))

/**
 * Income that was posted from a bank statement, in the journal or by another program such as a till, and the tax on it
 * that the same entries moved to the account. No return counts either, so they would be missing without a word.
 */
export const takingsWithoutInvoice = (db: Books, { holders }: Payable, { from, to }: TaxPeriodInput) =>
  row<{ withoutInvoice: number; taxWithoutInvoice: number }>(
    db,
    `SELECT IFNULL(SUM(credit_cents - debit_cents) FILTER (WHERE a.type = 'revenue'), 0) AS withoutInvoice,
       IFNULL(SUM(credit_cents - debit_cents) FILTER (WHERE a.id IN ${HOLDERS}), 0) AS taxWithoutInvoice
     FROM accounts a CROSS JOIN journal_lines l ON l.account_id = a.id AND dated BETWEEN @from AND @to
       CROSS JOIN journal_entries e ON e.id = l.entry_id
     WHERE (a.type = 'revenue' OR a.id IN ${HOLDERS} AND EXISTS (
         SELECT 1 FROM journal_lines i JOIN accounts r ON r.id = i.account_id
         WHERE i.entry_id = e.id AND r.type = 'revenue'))
       AND NOT ${stemsFrom(...NO_TAKINGS)} AND NOT ${IS_OPENING}`,
    { from, to, holders },
  ) ?? { withoutInvoice: 0, taxWithoutInvoice: 0 }

export type SalesTaxReturn = ReturnType<typeof salesTaxReport>

export const BAD_DATES = 'A sales tax return needs a from and a to date, as YYYY-MM-DD'

/** The account for sales tax. */
interface Payable extends Pick<AccountRow, 'code' | 'name'> {
  /** A JSON list of the ids of all accounts that hold it: before it was this one's purpose, others may have. */
  holders: string
}

/** In SQL, the ids of those accounts. */
const HOLDERS = '(SELECT value FROM json_each(@holders))'

export function payableOf(db: Books, { payableCode, ...period }: TaxPeriodInput): Payable {
  const { from, to } = periodFrom(period, BAD_DATES)
  if (to < from) throw new Error('That period ends before it starts')
  const code = payableCode ?? codeIfAny(db, 'salesTax')
  if (!code) throw new Error('No account holds sales tax yet. It is made when an invoice first charges it.')
  const account = accountByCode(db, code)
  if (!account) throw new Error(`No account numbered ${code} for sales tax payable`)
  const { id, name } = account
  return { code, name, holders: JSON.stringify(payableCode == null ? taxedAccounts(db, id) : [id]) }
}

/** An account, and all others that invoices or credit notes have put tax on: they post to no other debts. */
const taxedAccounts = (db: Books, id: number): number[] =>
  rows<{ id: number }>(
    db,
    `SELECT id FROM accounts a WHERE id = ? OR type = 'liability' AND EXISTS (
       SELECT 1 FROM journal_lines l WHERE account_id = a.id AND (
         EXISTS (SELECT 1 FROM invoices WHERE entry_id = l.entry_id)
         OR EXISTS (SELECT 1 FROM credit_memos WHERE entry_id = l.entry_id)))`,
    id,
  ).map((account) => account.id)

const taxedInvoices = (db: Books, { from, to }: TaxPeriodInput): TaxedInvoice[] =>
  rows<Omit<TaxedInvoice, keyof TaxFigures> & LineSums>(
    db,
    `SELECT i.id, number, issue_date AS date, c.name AS customer, tax_rate_bp AS rateBp, tax_rate_bp, subtotal,
       taxable_base
     FROM ${INVOICE_SUMS} i JOIN customers c ON c.id = i.customer_id
     WHERE ${stoodOn('i', "status = 'issued'")} AND issue_date BETWEEN @from AND @to ORDER BY issue_date, i.id`,
    { from, to, asOf: to },
  ).map((invoice) => {
    const { id, number, date, customer, rateBp } = invoice
    return { id, number, date, customer, rateBp, ...figuresOf(invoice) }
  })

const taxedCredits = (db: Books, { from, to }: TaxPeriodInput): TaxedCredit[] =>
  rows<Omit<TaxedCredit, keyof TaxFigures> & LineSums>(
    db,
    `SELECT n.id, number, memo_date AS date, c.name AS customer, kind, reason, tax_rate_bp AS rateBp, tax_rate_bp,
       subtotal, taxable_base
     FROM ${CREDIT_SUMS} n JOIN customers c ON c.id = n.customer_id
     WHERE ${stoodOn('n', "status = 'issued'")} AND memo_date BETWEEN @from AND @to ORDER BY memo_date, n.id`,
    { from, to, asOf: to },
  ).map((note) => {
    const { id, number, date, customer, kind, reason, rateBp } = note
    return { id, number, date, customer, kind, reason, rateBp, ...figuresOf(note) }
  })

const voidedDocuments = (db: Books, { from, to }: TaxPeriodInput): VoidedDocument[] =>
  rows<Omit<VoidedDocument, keyof TaxFigures> & LineSums>(
    db,
    `SELECT d.id, number, entry_date AS date, c.name AS customer, kind, reason, tax_rate_bp AS rateBp, tax_rate_bp,
       subtotal, taxable_base
     FROM (
       SELECT id, number, issue_date AS dated, customer_id, 'invoice' AS kind, memo AS reason, entry_id, tax_rate_bp,
         subtotal, taxable_base
       FROM ${INVOICE_SUMS} WHERE status = 'void'
       UNION ALL
       SELECT id, number, memo_date, customer_id, kind, reason, entry_id, tax_rate_bp, subtotal, taxable_base
       FROM ${CREDIT_SUMS} WHERE status = 'void') d
       JOIN journal_entries e ON e.reverses_id = d.entry_id JOIN customers c ON c.id = d.customer_id
     WHERE dated < @from AND entry_date BETWEEN @from AND @to ORDER BY entry_date, d.id`,
    { from, to, asOf: to },
  ).map((document) => {
    const { id, number, date, customer, kind, reason, rateBp } = document
    const figures = figuresOf(document)
    const taken = kind === 'invoice' ? figures : sumFigures([], [figures])
    return { id, number, date, customer, kind, reason, rateBp, ...taken }
  })

export function figuresOf(sums: LineSums): TaxFigures {
  const { subtotal, taxableBase, tax } = documentTotals(sums)
  return { gross: subtotal, taxable: taxableBase, exempt: subtotal - taxableBase, tax }
}

const NOTHING: TaxFigures = { gross: 0, taxable: 0, exempt: 0, tax: 0 }

/** Adds figures to a sum, or with a sign of -1 subtracts them. */
function count(sum: TaxFigures, { gross, taxable, exempt, tax }: TaxFigures, sign: 1 | -1 = 1): void {
  sum.gross += sign * gross
  sum.taxable += sign * taxable
  sum.exempt += sign * exempt
  sum.tax += sign * tax
}

export function sumFigures(documents: TaxFigures[], less: TaxFigures[] = []): TaxFigures {
  const sum = { ...NOTHING }
  for (const figures of documents) count(sum, figures)
  for (const figures of less) count(sum, figures, -1)
  return sum
}

function byRate(invoices: TaxedInvoice[], credits: TaxedCredit[], voided: VoidedDocument[]): RateGroup[] {
  const groups = new Map<number, RateGroup>()
  const groupOf = (rateBp: number): RateGroup => {
    const group = groups.get(rateBp) ?? { rateBp, invoices: 0, ...NOTHING }
    groups.set(rateBp, group)
    return group
  }
  for (const invoice of invoices) {
    const group = groupOf(invoice.rateBp)
    group.invoices += 1
    count(group, invoice)
  }
  for (const credit of credits) {
    const group = groupOf(credit.rateBp)
    group.credits = (group.credits ?? 0) + 1
    count(group, credit, -1)
  }
  for (const document of voided) count(groupOf(document.rateBp), document, -1)
  return [...groups.values()].sort((one, other) => one.rateBp - other.rateBp)
}

/**
 * What moved on the sales tax accounts apart from the entries of invoices and credit notes, their corrections and
 * reversals. Debits are tax paid to the state, unless they are opening balances. Credits are what no document explains.
 * A reversal takes back what its entry was, from its own day on. What an entry moves from one of the accounts to
 * another is neither.
 */
const otherMovement = (db: Books, { holders }: Payable, { from, to }: TaxPeriodInput, isMeant = 'TRUE') =>
  row<{ debits: number; credits: number }>(
    db,
    `SELECT IFNULL(SUM(moved) FILTER (WHERE (moved > 0) <> takesBack AND NOT isOpening), 0) AS debits,
       IFNULL(SUM(-moved) FILTER (WHERE (moved < 0) <> takesBack), 0) AS credits
     FROM (
       SELECT ${TAKES_BACK} AS takesBack, ${IS_OPENING} AS isOpening, (SELECT SUM(debit_cents - credit_cents) FROM journal_lines
                            WHERE entry_id = e.id AND account_id IN ${HOLDERS}) AS moved
       FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id
       WHERE l.account_id IN ${HOLDERS} AND l.dated BETWEEN @from AND @to AND ${isMeant}
         AND NOT ${stemsFrom('invoice', 'credit_memo')}
       GROUP BY e.id)`,
    { holders, from, to },
  ) ?? { debits: 0, credits: 0 }

/**
 * Compares the accounts with all documents and payments up to the period's end, since a balance has no starting date
 * either.
 */
function tieBackOf(db: Books, payable: Payable, to: string) {
  const chargedOnInvoices = taxThrough(db, `${INVOICE_SUMS} d WHERE issue_date`, to)
  const creditedOnNotes = taxThrough(db, `${CREDIT_SUMS} d WHERE memo_date`, to)
  // This condition uses indexes to find the few payments quickly among the tax of every invoice.
  const mayBePaid = `(l.debit_cents - l.credit_cents > 0 OR l.entry_id IN (
    SELECT id FROM journal_entries WHERE reverses_id IS NOT NULL))`
  const { debits: remitted } = otherMovement(db, payable, { from: FIRST_DATE, to }, mayBePaid)
  const expected = chargedOnInvoices - creditedOnNotes - remitted
  const ledger = 0 - balanceBefore(db, JSON.parse(payable.holders), to + LAST_DATE)
  const difference = ledger - expected
  return {
    chargedOnInvoices,
    creditedOnNotes,
    remitted,
    expected,
    ledger,
    difference,
    agrees: difference === 0,
    broughtIn: broughtIn(db, payable, to),
  }
}

/** What the company owed when it came over from another program, less the tax inside the invoices it brought along. */
const broughtIn = (db: Books, { holders }: Payable, asOf: string): number =>
  0 - openingBalance(db, JSON.parse(holders), asOf)

const taxThrough = (db: Books, documentsDated: string, to: string): number =>
  value(db, `SELECT SUM(${TAX}) FROM ${documentsDated} <= @asOf AND ${stoodOn('d', "status = 'issued'")}`, {
    asOf: to,
  }) ?? 0
