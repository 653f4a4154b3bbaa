/** Switches links off. Stripe keeps them, and takes no payment on them any more. */
import { type Books, row, update } from '../ledger/books'
import { type Machine, stripeOf } from './key'
import type { PayLinkRow } from './links'
import { findPayments } from './payments'
import type { Stripe } from './stripe'

export async function cancelLink(db: Books, { linkId }: { linkId: number }, by: Machine): Promise<{ cancelled: true }> {
  const link = row<PayLinkRow>(db, 'SELECT * FROM pay_links WHERE id = ?', linkId)
  if (!link) throw new Error(`No pay link ${linkId}`)
  const stripe = stripeOf(db, by)
  if (!stripe) throw new Error('No Stripe key is connected.')
  await inTurn(db, link.invoice_id, () => switchOff(db, link, stripe))
  // Whoever switches it off on purpose wants no mail to renew it.
  update(db, 'pay_links', link.id, { is_outdated: 0 })
  return { cancelled: true }
}

/**
 * Gives the payments that came in before the link was off. Nobody asks about it later: until its payments are known, it
 * counts as live.
 */
export async function switchOff(db: Books, link: PayLinkRow, stripe: Stripe) {
  await stripe('POST', `/payment_links/${link.link_id}`, { active: 'false' })
  const found = await findPayments(db, link, stripe)
  update(db, 'pay_links', link.id, { state: 'off' })
  return found
}

/** Switches off as many of the links as Stripe answers for. The others stay live, and are asked about again. */
export async function switchOffAll(db: Books, links: PayLinkRow[], by: Machine): Promise<void> {
  const stripe = stripeOf(db, by)
  if (!stripe) return
  await Promise.allSettled(links.map((link) => inTurn(db, link.invoice_id, () => switchOff(db, link, stripe))))
}

const turns = new WeakMap<Books, Map<number, Promise<unknown>>>()

/** One after the other for each invoice: two at once would leave it with two links to pay on. */
export function inTurn<Result>(db: Books, invoiceId: number, work: () => Promise<Result>): Promise<Result> {
  const all = turns.get(db) ?? new Map<number, Promise<unknown>>()
  turns.set(db, all)
  const turn = (all.get(invoiceId) ?? Promise.resolve()).then(work, work)
  const end = () => {
    if (all.get(invoiceId) === turn) all.delete(invoiceId)
  }
  turn.then(end, end)
  all.set(invoiceId, turn)
  return turn
}
