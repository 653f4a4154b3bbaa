/** Random payments through pay links. */
import { change, insert, value } from '../../src/core/ledger/books'
import { payLinkCheck, recordPayLink } from '../../src/core/pay-links/recording'
import { getInvoice } from '../../src/core/sales/invoices'
import { anyId, anyPartOf, POSTING, type RoomDays } from '../chance'
import { documentedOn, standing } from '../plain-sums'

export const happenings: RoomDays['happenings'] = {
  'a payment on a link': {
    often: 2,
    happen(db, by) {
      const invoice = getInvoice(db, anyId(db, by, 'invoices', 'issued'))
      const owed = invoice?.totals.balance ?? 0
      if (!invoice || owed <= 0) return
      const session = `${by.below(1e9)}`
      const link = { invoice_id: invoice.id, link_id: session, url: '', amount_cents: owed }
      insert(db, 'pay_link_payments', {
        pay_link_id: insert(db, 'pay_links', link),
        invoice_id: invoice.id,
        session_id: session,
        paid_on: by.day(),
        gross_cents: anyPartOf(owed, by),
      })
    },
  },
  'a payment on a link recorded': {
    often: 2,
    happen(db) {
      const paymentId = value<number>(db, 'SELECT MAX(id) FROM pay_link_payments WHERE recorded_at IS NULL') ?? 0
      try {
        recordPayLink(db, { paymentId })
      } catch (refusal) {
        // Removed, since it would otherwise be tried again each time.
        if (/is void|is more than/.test(String(refusal))) {
          change(db, 'DELETE FROM pay_link_payments WHERE id = ?', paymentId)
        }
        throw refusal
      }
    },
    earns: ['No pay-link payment 0', 'is void', 'is more than the', 'positive whole', ...POSTING],
  },
}

export const reports: RoomDays['reports'] = (db, asOf) => {
  const { recorded, netCents } = payLinkCheck(db, { asOf })
  return { 'pay links': { recorded, netCents } }
}

export const counts = ['SELECT COUNT(*) FROM pay_link_payments WHERE recorded_at IS NOT NULL']

export const tieBacks: RoomDays['tieBacks'] = {
  // Only what the invoices took. Anything beyond that waits among the bank rows.
  'card settlements in transit': (db, asOf) => [
    standing(
      db,
      `SELECT entry_id, paid_date AS dated, 0 AS rate, amount_cents AS amount, 0 AS taxed FROM payments
       WHERE method = 'card'`,
      asOf,
    ),
    documentedOn(db, '1150', asOf),
  ],
}
