/**
 * Asks again for the charges that Stripe could not tell when their payments were found. Without a charge's id, nothing
 * shows that the card feed brings the same money.
 */
import { type Books, rows } from '../ledger/books'
import type { PayLinkRow } from './pay-links'
import { chargeOf, type PayProblem, problemOf, type Session } from './payments'
import { keepCharge } from './recording'
import type { Stripe } from './stripe'

const CHARGES_MAX = 20

/** Finds the missing charges, and returns what is still missing. Those of payments recorded long ago are left. */
export async function findCharges(db: Books, stripe: Stripe): Promise<PayProblem[]> {
  const problems: PayProblem[] = []
  const unread = rows<PayLinkRow & { payment_id: number; session_id: string }>(
    db,
    `SELECT l.*, p.id AS payment_id, session_id FROM pay_link_payments p JOIN pay_links l ON l.id = pay_link_id
     WHERE balance_txn = '' AND IFNULL(recorded_at > datetime('now', '-60 days'), TRUE)
     ORDER BY recorded_at IS NOT NULL, p.id LIMIT ?`,
    CHARGES_MAX,
  )
  for (const { payment_id: id, session_id: session, ...link } of unread) {
    try {
      const visit = await stripe<Session>('GET', `/checkout/sessions/${encodeURIComponent(session)}`)
      keepCharge(db, id, await chargeOf(visit, stripe))
    } catch (failure) {
      problems.push(problemOf(link, `the fee of a payment could not be read: ${(failure as Error).message}`))
    }
  }
  return problems
}
