/** The links on which customers pay an invoice by card: at most one for each invoice can be paid at any time. */
import { textOf } from '../input'
import { type Books, insert, row, rows, update } from '../ledger/books'
import { existingInvoice, type InvoiceView } from '../sales/invoices'
import { type Machine, stripeOf } from './key'
import { findPayments, waitingOn } from './payments'
import { checkMade, type Stripe } from './stripe'

export interface PayLinkRow {
  id: number
  invoice_id: number
  link_id: string
  price_id: string
  url: string
  amount_cents: number
  currency: string
  state: 'live' | 'paid' | 'off'
  created_at: string
  asked_at: string
}

export interface ListedPayLink extends PayLinkRow {
  number: string
  issue_date: string
  customer_name: string
}

/** The newest first. */
export const listPayLinks = (db: Books, { state }: { state?: PayLinkRow['state'] | null } = {}): ListedPayLink[] =>
  rows(
    db,
    `SELECT l.*, i.number, i.issue_date, c.name AS customer_name
     FROM pay_links l JOIN invoices i ON i.id = l.invoice_id JOIN customers c ON c.id = i.customer_id
     WHERE @state IS NULL OR l.state = @state ORDER BY l.id DESC`,
    { state: state || null },
  )

/** The link on which an invoice can be paid, as far as anybody knows, or null. */
export const linkFor = (db: Books, { invoiceId }: { invoiceId: number }): PayLinkRow | null =>
  row(db, "SELECT * FROM pay_links WHERE invoice_id = ? AND state = 'live' ORDER BY id DESC LIMIT 1", invoiceId)

export interface GivenLink {
  id: number
  invoiceId: number
  url: string
  linkId: string
  amountCents: number
  currency: string
  /** Whether it was there already. */
  reused: boolean
}

export interface LinkRequest {
  invoiceId: number
  /** Thanks the customer, in place of the usual words. */
  message?: string | null
}

/** Gives the link for what an invoice still owes. One for another amount is switched off before. */
export const createLink = (db: Books, { invoiceId, message }: LinkRequest, by: Machine): Promise<GivenLink> =>
  inTurn(db, invoiceId, async () => {
    const stripe = stripeOf(db, by)
    if (!stripe) {
      throw new Error('No Stripe key is connected, or this computer cannot read the one that is stored.')
    }
    const invoice = existingInvoice(db, invoiceId)
    const owed = owedOn(db, invoice)
    const live = linkFor(db, { invoiceId: invoice.id })
    if (live?.amount_cents === owed) return given(live, true)
    if (live && (await switchOff(db, live, stripe)) > 0) {
      throw new Error(
        `Invoice ${invoice.number} has just been paid by card. Record that payment under Money in, on the Bank and card screen.`,
      )
    }
    return given(await makeLink(db, invoice, owed, textOf(message), stripe), false)
  })

/** What is paid and waits to be recorded is owed no more. */
function owedOn(db: Books, { id, number, status, totals }: InvoiceView): number {
  if (status === 'draft') throw new Error(`Invoice ${number} is a draft. Issue it before asking for payment.`)
  if (status === 'void') throw new Error(`Invoice ${number} is void.`)
  const owed = totals.balance - waitingOn(db, id)
  if (owed <= 0) throw new Error(`Invoice ${number} has nothing left to pay.`)
  return owed
}

async function makeLink(
  db: Books,
  { id, number }: InvoiceView,
  amountCents: number,
  message: string,
  stripe: Stripe,
): Promise<PayLinkRow> {
  const price = checkMade(
    await stripe('POST', '/prices', {
      currency: 'usd',
      unit_amount: amountCents,
      product_data: { name: `Invoice ${number}` },
    }),
  )
  const link = checkMade(
    await stripe('POST', '/payment_links', {
      line_items: [{ price: price.id, quantity: 1 }],
      // Stripe itself refuses a second payment, whether or not this program runs.
      restrictions: { completed_sessions: { limit: 1 } },
      metadata: { orvane_invoice: number, orvane_invoice_id: id },
      after_completion: {
        type: 'hosted_confirmation',
        hosted_confirmation: { custom_message: message || `Thank you. Invoice ${number} is paid.` },
      },
    }),
  )
  insert(db, 'pay_links', {
    invoice_id: id,
    link_id: link.id,
    price_id: price.id,
    url: link.url,
    amount_cents: amountCents,
  })
  return linkFor(db, { invoiceId: id }) as PayLinkRow
}

const given = (link: PayLinkRow, reused: boolean): GivenLink => ({
  id: link.id,
  invoiceId: link.invoice_id,
  url: link.url,
  linkId: link.link_id,
  amountCents: link.amount_cents,
  currency: link.currency,
  reused,
})

/** Stripe keeps the link, and takes no payment on it any more. */
export async function cancelLink(db: Books, { linkId }: { linkId: number }, by: Machine): Promise<{ cancelled: true }> {
  const link = row<PayLinkRow>(db, 'SELECT * FROM pay_links WHERE id = ?', linkId)
  if (!link) throw new Error(`No pay link ${linkId}`)
  const stripe = stripeOf(db, by)
  if (!stripe) throw new Error('No Stripe key is connected.')
  await inTurn(db, link.invoice_id, () => switchOff(db, link, stripe))
  return { cancelled: true }
}

/**
 * Tells how many payments came in before the link was off. Nobody asks about it later: until its payments are known, it
 * counts as live.
 */
async function switchOff(db: Books, link: PayLinkRow, stripe: Stripe): Promise<number> {
  await stripe('POST', `/payment_links/${link.link_id}`, { active: 'false' })
  const { payments } = await findPayments(db, link, stripe)
  update(db, 'pay_links', link.id, { state: 'off' })
  return payments.length
}

const turns = new WeakMap<Books, Map<number, Promise<unknown>>>()

/** One after the other for each invoice: two at once would leave it with two links to pay on. */
function inTurn<Result>(db: Books, invoiceId: number, work: () => Promise<Result>): Promise<Result> {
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
