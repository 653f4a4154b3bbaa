/**
 * Drives a company through thousands of random days, and holds every sub-ledger against its account as it goes. A room
 * joins by adding what can happen in it to `happenings`, and what has to agree to `subLedgers`.
 */
import { expect, test } from 'vitest'
import { addDays } from '../../src/core/dates'
import { type Books, change, row, rows, setMeta, value } from '../../src/core/ledger/books'
import { accountTotals } from '../../src/core/ledger/totals'
import { apAging } from '../../src/core/purchasing/ageing'
import { createBill, getBill } from '../../src/core/purchasing/bills'
import { enterBill, voidBill } from '../../src/core/purchasing/entering'
import { payBill } from '../../src/core/purchasing/payments'
import { BILL_SUMS } from '../../src/core/purchasing/totals'
import { createVendor } from '../../src/core/purchasing/vendors'
import { arAging } from '../../src/core/sales/ageing'
import { issueCreditMemo, voidCreditMemo } from '../../src/core/sales/credit-issuing'
import { createCreditMemo, customerCredit, getCreditMemo } from '../../src/core/sales/credit-notes'
import { CREDIT_SUMS } from '../../src/core/sales/credit-totals'
import { applyCredit, refundCredit, unapplyCredit } from '../../src/core/sales/credit-using'
import { createCustomer } from '../../src/core/sales/customers'
import { createDeposit, voidDeposit } from '../../src/core/sales/depositing'
import { createInvoice, getInvoice } from '../../src/core/sales/invoices'
import { issueInvoice, voidInvoice } from '../../src/core/sales/issuing'
import { createItem } from '../../src/core/sales/items'
import { recordPayment } from '../../src/core/sales/payments'
import { salesTaxReport } from '../../src/core/sales/sales-tax'
import { statementRun } from '../../src/core/sales/statements'
import { INVOICE_SUMS, TAX } from '../../src/core/sales/totals'
import { depositCheck, listUndeposited } from '../../src/core/sales/undeposited'
import { adjustStock } from '../../src/core/stockroom/adjusting'
import { fifoLayers } from '../../src/core/stockroom/fifo'
import { getItemStock, listStock, stockCheck } from '../../src/core/stockroom/stock'
import { setCostMethod, trackItem } from '../../src/core/stockroom/tracking'
import { newBooks } from '../books'

const FIRST_DAY = '2025-01-01'
const DAYS = 400
const LAST_DAY = addDays(FIRST_DAY, DAYS) as string
const ITEMS = ['BOLT', 'NUT', 'OIL']

/** The same company for the same seed. */
function chance(seed: number) {
  let state = seed
  const below = (limit: number) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 2 ** 32) * limit)
  }
  return {
    below,
    pick: <T>(from: readonly T[]) => from[below(from.length)] as T,
    day: () => addDays(FIRST_DAY, below(DAYS)) as string,
    some: <T>(make: () => T) => Array.from({ length: 1 + below(3) }, make),
  }
}
type Chance = ReturnType<typeof chance>

const anyId = (db: Books, { pick }: Chance, table: string, status: string): number =>
  pick(rows<{ id: number }>(db, `SELECT id FROM ${table} WHERE status = ? ORDER BY id DESC LIMIT 30`, status))?.id ?? 0

const happenings: Record<string, { often: number; happen: (db: Books, by: Chance) => void }> = {
  'an invoice': {
    often: 8,
    happen(db, by) {
      const id = createInvoice(db, {
        customerId: 1 + by.below(3),
        issueDate: by.day(),
        taxRateBp: by.pick([0, 825, 1999]),
        lines: by.some(() => ({
          itemCode: by.pick(ITEMS),
          qty: 1 + by.below(4000),
          unitPrice: by.below(900),
          taxable: by.below(2) === 0,
        })),
      })
      issueInvoice(db, id)
    },
  },
  'a payment': {
    often: 6,
    happen(db, by) {
      const invoiceId = anyId(db, by, 'invoices', 'issued')
      const owed = getInvoice(db, invoiceId)?.totals.balance ?? 0
      const amount = by.pick([owed, 1 + by.below(owed), owed + 1])
      recordPayment(db, { invoiceId, date: by.day(), amount, depositAccountCode: by.pick(['1000', '1100']) })
    },
  },
  'a credit note': {
    often: 4,
    happen(db, by) {
      const kind = by.pick(['credit', 'credit', 'writeoff'] as const)
      const id = createCreditMemo(db, {
        customerId: 1 + by.below(3),
        memoDate: by.day(),
        kind,
        taxRateBp: kind === 'credit' ? by.pick([0, 825]) : 0,
        reason: 'Chance',
        lines: by.some(() => ({ itemCode: by.pick(ITEMS), qty: 1 + by.below(4000), unitPrice: by.below(900) })),
      })
      issueCreditMemo(db, id)
    },
  },
  'credit set against an invoice': {
    often: 4,
    happen(db, by) {
      const note = getCreditMemo(db, anyId(db, by, 'credit_memos', 'issued'))
      const invoiceId = anyId(db, by, 'invoices', 'issued')
      const amount = Math.min(note?.totals.remaining ?? 0, getInvoice(db, invoiceId)?.totals.balance ?? 0)
      applyCredit(db, { creditId: note?.id ?? 0, invoiceId, amount, date: by.day() })
    },
  },
  'credit taken off again': {
    often: 1,
    happen: (db) => void unapplyCredit(db, value(db, 'SELECT MAX(id) FROM credit_applications') ?? 0),
  },
  'a refund': {
    often: 1,
    happen(db, by) {
      const creditId = anyId(db, by, 'credit_memos', 'issued')
      refundCredit(db, { creditId, date: by.day(), amount: 1 + by.below(500) })
    },
  },
  'a voided credit note': {
    often: 1,
    happen: (db, by) => void voidCreditMemo(db, anyId(db, by, 'credit_memos', 'issued'), { date: by.day() }),
  },
  'a deposit': {
    often: 3,
    happen(db, by) {
      const date = by.day()
      const waiting = listUndeposited(db).rows.filter(({ paid_date }) => paid_date <= date)
      const paymentIds = waiting.slice(by.below(3), 6).map(({ id }) => id)
      const others = by.pick([[], [{ accountCode: '4900', amount: 1 + by.below(500) }]])
      createDeposit(db, { date, paymentIds, others })
    },
  },
  'a voided deposit': {
    often: 1,
    happen: (db, by) => void voidDeposit(db, anyId(db, by, 'deposits', 'posted'), { reason: 'Chance' }),
  },
  'a voided invoice': {
    often: 3,
    happen: (db, by) => voidInvoice(db, anyId(db, by, 'invoices', 'issued'), { date: by.day() }),
  },
  'a bill': {
    often: 6,
    happen(db, by) {
      const id = createBill(db, {
        vendorId: 1 + by.below(3),
        billDate: by.day(),
        lines: by.some(() =>
          by.below(4) === 0
            ? { accountCode: '6600', amount: 1 + by.below(5000) }
            : { itemCode: by.pick(ITEMS), amount: 1 + by.below(5000), qty: 1 + by.below(9000) },
        ),
      })
      enterBill(db, id)
    },
  },
  'a bill payment': {
    often: 4,
    happen(db, by) {
      const billId = anyId(db, by, 'bills', 'entered')
      const owed = getBill(db, billId)?.totals.balance ?? 0
      payBill(db, { billId, date: by.day(), amount: by.pick([owed, 1 + by.below(owed), owed + 1]) })
    },
  },
  'a voided bill': {
    often: 3,
    happen: (db, by) => void voidBill(db, anyId(db, by, 'bills', 'entered'), { date: by.day() }),
  },
  'a count': {
    often: 2,
    happen(db, by) {
      const [itemCode, date] = [by.pick(ITEMS), by.day()]
      const { id } = row<{ id: number }>(db, 'SELECT id FROM items WHERE code = ?', itemCode) ?? { id: 0 }
      const countedMilli = by.pick([0, by.below(9000)])
      adjustStock(db, { itemCode, countedMilli, date, reason: 'Counted' })
      const { onHand, value } = getItemStock(db, id, date) ?? {}
      expect(onHand).toBe(countedMilli)
      if (countedMilli === 0) expect(value).toBe(0)
    },
  },
  'a change of costing': {
    often: 1,
    happen: (db, by) => void setCostMethod(db, { itemCode: by.pick(ITEMS), method: by.pick(['average', 'fifo']) }),
  },
  'a closed period': {
    often: 1,
    happen: (db, by) => setMeta(db, 'lock_date', by.pick([null, null, addDays(FIRST_DAY, by.below(60))])),
  },
  // What sells or costs nothing then still goes through; the rest fails half way, after its first entry is posted.
  'an account that takes no entries for a while': {
    often: 1,
    happen: (db, by) =>
      void change(db, "UPDATE accounts SET archived_at = ? WHERE code = '5000'", by.pick([null, null, 'today'])),
  },
}

const ledgerOf = (db: Books, code: string, asOf: string): number =>
  accountTotals(db, { to: asOf }).find((account) => account.code === code)?.balance ?? 0

/** A voided invoice keeps the credit that was set against it, which then counts for nothing. */
const creditOnVoidInvoices = (db: Books): number =>
  value(
    db,
    `SELECT IFNULL(SUM(amount_cents), 0) FROM credit_applications a JOIN invoices i ON i.id = a.invoice_id
     WHERE i.status = 'void'`,
  ) ?? 0

/** For each account, what its documents say it holds at a date, and what the ledger says. */
const subLedgers: Record<string, (db: Books, asOf: string) => [documents: number | null, ledger: number]> = {
  receivables: (db, asOf) => [
    value(
      db,
      `SELECT SUM(amount) FROM (
         SELECT (subtotal + ${TAX}) * ((issue_date <= @asOf) - (r.id IS NOT NULL AND r.entry_date <= @asOf)) - paid
           AS amount
         FROM ${INVOICE_SUMS} i LEFT JOIN journal_entries r ON r.reverses_id = i.entry_id WHERE i.entry_id IS NOT NULL
         UNION ALL
         SELECT refunded - (subtotal + ${TAX}) * ((memo_date <= @asOf) - (r.id IS NOT NULL AND r.entry_date <= @asOf))
         FROM ${CREDIT_SUMS} n LEFT JOIN journal_entries r ON r.reverses_id = n.entry_id WHERE n.entry_id IS NOT NULL)`,
      { asOf },
    ),
    ledgerOf(db, '1200', asOf),
  ],
  payables: (db, asOf) => [
    value(
      db,
      `SELECT SUM(total * ((bill_date <= @asOf) - (r.id IS NOT NULL AND r.entry_date <= @asOf)) - paid)
       FROM ${BILL_SUMS} b LEFT JOIN journal_entries r ON r.reverses_id = b.entry_id WHERE b.entry_id IS NOT NULL`,
      { asOf },
    ),
    0 - ledgerOf(db, '2000', asOf),
  ],
  stock: (db, asOf) => [stockCheck(db, { asOf }).rows[0]?.listed ?? 0, ledgerOf(db, '1300', asOf)],
  'undeposited funds': (db, asOf) => {
    const { listed, ledger } = depositCheck(db, { asOf })
    return [listed, ledger]
  },
  // When every payment and void has happened, what is owed is what the ageing and the statements list.
  'receivables ageing': (db) => [
    arAging(db, { asOf: LAST_DAY }).total - customerCredit(db).available - creditOnVoidInvoices(db),
    ledgerOf(db, '1200', LAST_DAY),
  ],
  statements: (db) => [
    statementRun(db, { asOf: LAST_DAY }).totals.due - creditOnVoidInvoices(db),
    ledgerOf(db, '1200', LAST_DAY),
  ],
  'sales tax': (db) => {
    const { expected, ledger } = salesTaxReport(db, { from: FIRST_DAY, to: LAST_DAY }).tieBack
    return [expected, ledger]
  },
  'payables ageing': (db) => [apAging(db, { asOf: LAST_DAY }).total, 0 - ledgerOf(db, '2000', LAST_DAY)],
}

/** The refusals that such days earn. Any other is a fault of the program. */
const EARNED = new RegExp(
  [
    'No (invoice|bill|deposit|credit note|credit application) 0',
    ...['closed through', 'account is archived', 'is more than the', 'positive whole', 'payments against it'],
    ...['between customers', 'to be for something', 'left on it', 'already set against', 'at least one payment'],
  ].join('|'),
)

/** What a refusal may not change. Drafts are no part of the books. */
const booksAsTheyStand = (db: Books) =>
  row(
    db,
    `SELECT (SELECT COUNT(*) FROM journal_entries) AS entries, (SELECT COUNT(*) FROM stock_moves) AS moves,
       (SELECT COUNT(*) FROM payments) AS payments, (SELECT COUNT(*) FROM bill_payments) AS billPayments,
       (SELECT COUNT(*) FROM invoices WHERE status = 'issued') AS issued,
       (SELECT COUNT(*) FROM credit_memos WHERE status = 'issued') AS credits,
       (SELECT COUNT(*) FROM credit_applications) AS applied, (SELECT COUNT(*) FROM credit_refunds) AS refunds,
       (SELECT COUNT(*) FROM deposit_lines WHERE voided = 0) AS banked,
       (SELECT COUNT(*) FROM bills WHERE status = 'entered') AS entered`,
  )

function newCompany(): Books {
  const db = newBooks()
  for (const name of ['Ann', 'Ben', 'Cay']) {
    createCustomer(db, { name })
    createVendor(db, { name })
  }
  for (const code of ITEMS) {
    createItem(db, { code, name: code, revenueAccountCode: '4000' })
    trackItem(db, { itemCode: code })
  }
  return db
}

test.each([1, 2, 3])(
  'every sub-ledger ties back to its account through the random days of company %i',
  (seed) => {
    const db = newCompany()
    const by = chance(seed)
    const calendar = Object.entries(happenings).flatMap(([name, { often }]) => Array<string>(often).fill(name))
    const happened = new Set<string>()

    for (let turn = 1; turn <= 1500; turn++) {
      const name = by.pick(calendar)
      const before = booksAsTheyStand(db)
      try {
        happenings[name]?.happen(db, by)
        happened.add(name)
      } catch (error) {
        if (!EARNED.test(String(error))) throw error
        expect(booksAsTheyStand(db), `after the refusal "${error}"`).toEqual(before)
      }
      if (turn % 15) continue
      const asOf = by.day()
      for (const [account, sums] of Object.entries(subLedgers)) {
        const [documents, ledger] = sums(db, asOf)
        expect(documents ?? 0, `${account} at ${asOf}, turn ${turn}, after ${name}`).toBe(ledger)
      }
      for (const { id, code, onHand } of listStock(db, { asOf })) {
        expect(fifoLayers(db, id, asOf).onHandMilli, `layers of ${code} at ${asOf}`).toBe(onHand)
      }
    }
    expect([...happened].sort()).toEqual(Object.keys(happenings).sort())
  },
  60_000,
)
