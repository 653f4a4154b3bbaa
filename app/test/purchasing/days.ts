/** Random days of buying. */
import type { Books } from '../../src/core/ledger/books'
import { apAging } from '../../src/core/purchasing/ageing'
import { enterBill, voidBill } from '../../src/core/purchasing/bill-entering'
import { createBill } from '../../src/core/purchasing/bill-writing'
import { getBill } from '../../src/core/purchasing/bills'
import { payBill } from '../../src/core/purchasing/payments'
import { createVendor } from '../../src/core/purchasing/vendors'
import { anyId, anyPartOf, classify, ITEMS, LAST_DAY, POSTING, type RoomDays } from '../chance'
import { classOn, ledgerOf, standing, sum } from '../plain-sums'

export function furnish(db: Books): void {
  for (const name of ['Ann', 'Ben', 'Cay']) createVendor(db, { name })
}

export const happenings: RoomDays['happenings'] = {
  'a bill': {
    often: 6,
    happen(db, by) {
      const id = createBill(db, {
        vendorId: 1 + by.below(3),
        billDate: by.day(),
        lines: by.some(() =>
          by.below(4) === 0
            ? { accountCode: '6700', amount: 1 + by.below(5000) }
            : { itemCode: by.pick(ITEMS), amount: 1 + by.below(5000), qty: 1 + by.below(9000) },
        ),
      })
      classify(db, by, 'bills', id, 'bill_id', 'bill_lines')
      enterBill(db, id)
    },
    earns: POSTING,
  },
  'a bill payment': {
    often: 4,
    happen(db, by) {
      const billId = anyId(db, by, 'bills', 'entered')
      const owed = getBill(db, billId)?.totals.balance ?? 0
      payBill(db, { billId, date: by.day(), amount: anyPartOf(owed, by) })
    },
    earns: ['No bill 0', 'positive whole', 'is more than the', ...POSTING],
  },
  'a voided bill': {
    often: 3,
    happen: (db, by) => void voidBill(db, anyId(db, by, 'bills', 'entered'), { date: by.day() }),
    earns: ['No bill 0', 'payments against it', ...POSTING],
  },
}

export const counts = ['SELECT COUNT(*) FROM bill_payments', "SELECT COUNT(*) FROM bills WHERE status = 'entered'"]

const BILLS = `SELECT entry_id, bill_date AS dated, 0 AS rate, amount_cents AS amount, 0 AS taxed
  FROM bills b JOIN bill_lines l ON l.bill_id = b.id`

export const tieBacks: RoomDays['tieBacks'] = {
  payables: (db, asOf) => [
    standing(db, BILLS, asOf) -
      sum(db, 'SELECT SUM(amount_cents) FROM bill_payments WHERE voided = 0 AND paid_date <= @asOf', { asOf }),
    0 - ledgerOf(db, '2000', asOf),
  ],
  // When every payment and void has happened, what is owed is what the report lists.
  'payables ageing': (db) => [apAging(db, { asOf: LAST_DAY }).total, 0 - ledgerOf(db, '2000', LAST_DAY)],
  'what a class spent': (db) => [
    sum(
      db,
      `SELECT SUM(amount_cents) FROM bills b JOIN bill_lines l ON l.bill_id = b.id
       WHERE status = 'entered' AND item_id IS NULL AND IFNULL(l.class_id, b.class_id) = 1`,
    ),
    classOn(db, '6700'),
  ],
}
