/**
 * Statements of account: one customer's invoices and what settled them, ending in the amount that they are asked to
 * pay. The closing balance is worked out twice, by walking what happened and by summing what each invoice still owes.
 */
import { type AgingBucket, ageingReport, DAYS_LATE } from '../ageing'
import { addDays, isDate } from '../dates'
import { accountByCode } from '../ledger/accounts'
import { type Books, row, rows } from '../ledger/books'
import { balanceThrough } from '../ledger/totals'
import { CREDIT_SUMS, REMAINING } from './credit-totals'
import { type CustomerRow, listCustomers } from './customers'
import { BALANCE, INVOICE_SUMS, TAX } from './totals'

export interface StatementPeriod {
  asOf: string
  /** Events before this date are only brought forward. */
  from?: string | null
}

interface StatementEvent {
  kind: 'invoice' | 'credit' | 'payment'
  date: string
  ref: string
  detail: string
  charge: number
  credit: number
  /** An invoice's due date. */
  due?: string
  invoiceId?: number
}

export interface StatementRow extends StatementEvent {
  /** What the customer owed after it. */
  balance: number
}

export interface OpenItem {
  id: number
  number: string
  date: string
  due: string
  total: number
  paid: number
  credited: number
  balance: number
  daysLate: number
}

export interface StatementOfAccount {
  customer: CustomerRow
  asOf: string
  from: string | null
  openItemsOnly: boolean
  /** The balance brought forward. */
  opening: number
  rows: StatementRow[]
  openItems: OpenItem[]
  /** What the open items owe. */
  closing: number
  aging: Record<AgingBucket, number>
  unappliedCredit: number
  amountDue: number
  check: { walked: number; summed: number; difference: number; agrees: boolean }
}

export interface StatementRequest extends StatementPeriod {
  customerId: number
  openItemsOnly?: boolean | null
}

export function customerStatement(db: Books, request: StatementRequest): StatementOfAccount {
  const { customerId, openItemsOnly } = request
  checkPeriod(request)
  const customer = row<CustomerRow>(db, 'SELECT * FROM customers WHERE id = ?', customerId)
  if (!customer) throw new Error(`No customer ${customerId}`)
  const facts = readFacts(db, request.asOf, customer.id)
  return { ...statementOf(customer, facts, request), openItemsOnly: Boolean(openItemsOnly) }
}

function checkPeriod({ asOf, from }: StatementPeriod): void {
  // Days late are counted from it, so it has to be a day of the calendar.
  if (!isDate(asOf) || addDays(asOf, 0) === null) {
    throw new Error('A statement needs an as-of date, as YYYY-MM-DD')
  }
  if (from == null) return
  if (!isDate(from)) throw new Error('The from date must be YYYY-MM-DD')
  if (from > asOf) throw new Error('That period ends before it starts')
}

/** What statements are made from, by customer. */
interface Facts {
  events: Map<number, StatementEvent[]>
  openItems: Map<number, OpenItem[]>
  unappliedCredit: Map<number, number>
}

/** Reads one customer's facts, or everybody's: three queries either way. */
function readFacts(db: Books, asOf: string, customerId: number | null): Facts {
  const ofCustomer = customerId === null ? 'TRUE' : 'customer_id = @customerId'
  const asked = { asOf, customerId }
  const events = rows<StatementEvent & Owner>(
    db,
    `SELECT customer_id, 'invoice' AS kind, 1 AS place, id, issue_date AS date, number AS ref, 'Invoice' AS detail,
       subtotal + ${TAX} AS charge, 0 AS credit, due_date AS due
     FROM ${INVOICE_SUMS} WHERE status = 'issued' AND issue_date <= @asOf AND ${ofCustomer}
     UNION ALL
     SELECT customer_id, 'credit', 2, a.id, applied_date, number, 'Credit applied (' || number || ')', 0, amount_cents,
       NULL
     FROM credit_applications a JOIN invoices i ON i.id = a.invoice_id WHERE applied_date <= @asOf AND ${ofCustomer}
     UNION ALL
     SELECT customer_id, 'payment', 3, p.id, paid_date, IIF(reference = '', number, reference),
       'Payment received' || IIF(method = '', '', ', ' || method) || ' (' || number || ')', 0, amount_cents, NULL
     FROM payments p JOIN invoices i ON i.id = p.invoice_id WHERE paid_date <= @asOf AND ${ofCustomer}
     ORDER BY date, place, id`,
    asked,
  )
  const openItems = rows<OpenItem & Owner>(
    db,
    `SELECT customer_id, id, number, issue_date AS date, due_date AS due, subtotal + ${TAX} AS total, paid, credited,
       ${BALANCE} AS balance, ${DAYS_LATE} AS daysLate
     FROM ${INVOICE_SUMS}
     WHERE status = 'issued' AND issue_date <= @asOf AND ${ofCustomer} AND ${BALANCE} <> 0 ORDER BY due_date, id`,
    asked,
  )
  const credits = rows<{ customer_id: number; remaining: number }>(
    db,
    `SELECT customer_id, SUM(MAX(0, ${REMAINING})) AS remaining FROM ${CREDIT_SUMS}
     WHERE status = 'issued' AND memo_date <= @asOf AND ${ofCustomer} GROUP BY customer_id`,
    asked,
  )
  return {
    events: byCustomer(events, ({ kind, date, ref, detail, charge, credit, due, id }) => ({
      ...{ kind, date, ref, detail, charge, credit },
      ...(kind === 'invoice' && { due, invoiceId: id }),
    })),
    openItems: byCustomer(openItems, ({ customer_id, ...item }) => item),
    unappliedCredit: new Map(credits.map(({ customer_id, remaining }) => [customer_id, remaining])),
  }
}

interface Owner {
  customer_id: number
  id: number
}

function byCustomer<Found extends Owner, Kept>(found: Found[], keep: (row: Found) => Kept): Map<number, Kept[]> {
  const groups = new Map<number, Kept[]>()
  for (const each of found) {
    const group = groups.get(each.customer_id)
    if (group) group.push(keep(each))
    else groups.set(each.customer_id, [keep(each)])
  }
  return groups
}

function statementOf(customer: CustomerRow, facts: Facts, { asOf, from }: StatementPeriod): StatementOfAccount {
  let walked = 0
  const history = (facts.events.get(customer.id) ?? []).map((event) => {
    walked += event.charge - event.credit
    return { ...event, balance: walked }
  })
  const earlier = history.filter(({ date }) => date < (from ?? ''))
  const openItems = facts.openItems.get(customer.id) ?? []
  const { buckets: aging, total: closing } = ageingReport(asOf, openItems)
  const unappliedCredit = facts.unappliedCredit.get(customer.id) ?? 0
  return {
    customer,
    asOf,
    from: from ?? null,
    openItemsOnly: false,
    opening: earlier.at(-1)?.balance ?? 0,
    rows: history.slice(earlier.length),
    openItems,
    closing,
    aging,
    unappliedCredit,
    amountDue: closing - unappliedCredit,
    check: { walked, summed: closing, difference: walked - closing, agrees: walked === closing },
  }
}

export interface StatementRun extends StatementPeriod {
  /** Cents; who owes less, and holds no credit, gets no statement. */
  minBalance?: number | null
}

/** A statement for every customer worth sending one to, tied back to the receivables account. */
export function statementRun(db: Books, { asOf, from, minBalance }: StatementRun) {
  checkPeriod({ asOf, from })
  const facts = readFacts(db, asOf, null)
  const kept = listCustomers(db)
    .map((customer) => statementOf(customer, facts, { asOf, from }))
    .filter(({ closing, unappliedCredit }) => closing >= (minBalance ?? 1) || unappliedCredit !== 0)
  const totals = totalsOf(kept)
  return { asOf, from: from ?? null, rows: kept, totals, tieBack: tieBack(db, asOf, totals.due) }
}

export type StatementBatch = ReturnType<typeof statementRun>

function totalsOf(statements: StatementOfAccount[]) {
  const aging = { current: 0, '1-30': 0, '31-60': 0, '61-90': 0, '90+': 0 }
  let owed = 0
  let credit = 0
  for (const statement of statements) {
    owed += statement.closing
    credit += statement.unappliedCredit
    for (const bucket of Object.keys(aging) as AgingBucket[]) aging[bucket] += statement.aging[bucket]
  }
  return { customers: statements.length, owed, credit, aging, due: owed - credit }
}

function tieBack(db: Books, asOf: string, statements: number) {
  const receivables = accountByCode(db, '1200')
  if (!receivables) return null
  const ledger = balanceThrough(db, receivables.id, asOf)
  return { statements, ledger, difference: statements - ledger, agrees: statements === ledger }
}
