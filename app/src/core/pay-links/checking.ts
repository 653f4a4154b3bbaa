/** Asks Stripe whether customers have paid on the links that they were sent. */
import { wholeNumber } from '../input'
import { type Books, rows } from '../ledger/books'
import { type Machine, stripeOf } from './key'
import { findCharges } from './late-charges'
import { markOutdated, type PayLinkRow } from './pay-links'
import { type FoundPayment, findPayments, type PayProblem, problemOf } from './payments'
import { inTurn, switchOff } from './switching-off'

const LINKS_MAX = 20

interface PayCheck {
  /** The number of links that Stripe was asked about. */
  checked: number
  found: number
  payments: FoundPayment[]
  problems: PayProblem[]
  note?: string
}

/**
 * Asks about some of the live links, first those not asked about for the longest time. Outdated links that could not be
 * switched off before come first of all, to try that again.
 */
export async function checkPayments(db: Books, { limit }: { limit?: number | null }, by: Machine): Promise<PayCheck> {
  const stripe = stripeOf(db, by)
  const check: PayCheck = { checked: 0, found: 0, payments: [], problems: [] }
  if (!stripe) return { ...check, note: 'No Stripe key is connected.' }
  markOutdated(db)
  check.problems.push(...(await findCharges(db, stripe)))
  const links = rows<PayLinkRow>(
    db,
    "SELECT * FROM pay_links WHERE state = 'live' ORDER BY is_outdated DESC, asked_at, id LIMIT ?",
    wholeNumber(limit) ?? LINKS_MAX,
  )
  for (const link of links) {
    check.checked += 1
    try {
      const { payments, problems } = link.is_outdated
        ? await inTurn(db, link.invoice_id, () => switchOff(db, link, stripe))
        : await findPayments(db, link, stripe)
      check.payments.push(...payments)
      check.problems.push(...problems)
    } catch (failure) {
      check.problems.push(problemOf(link, (failure as Error).message))
    }
  }
  return { ...check, found: check.payments.length }
}
