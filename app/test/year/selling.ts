/** The bakery's sales: invoices, payments, returns and deposits. */
import { type Bakery, daysAfter, FIRST_DAY } from './bakery'
import { BREADS } from './baking'

export const SALES_TAX_BP = 825

export async function openCounter(bakery: Bakery): Promise<void> {
  const { ask } = bakery
  for (const code of ['SHOP', 'CATERING']) await ask('classes:create', { code, name: code })
  // Customers still pay their invoices from before the move.
  for (const { id } of await ask('invoices:list', {})) expectPayment(bakery, id, FIRST_DAY)
}

export async function sell(bakery: Bakery, day: string): Promise<void> {
  const { ask, by, times, on } = bakery
  const customers = await ask('customers:list')
  for (let sale = times(14); sale > 0; sale--) {
    const customerId = by.pick(customers).id
    const id = await ask('invoices:create', {
      customerId,
      issueDate: day,
      taxRateBp: by.pick([0, SALES_TAX_BP]),
      lines: [
        ...by.some(() => ({ itemCode: by.pick(BREADS).code, qty: 1000 * (1 + by.below(12)) })),
        ...by.pick([[], [{ itemCode: 'DELIVERY' }]]),
      ],
    })
    await ask('classify:tag', { table: 'invoices', id, classId: by.pick([1, 1, 2, null]) })
    await ask('invoices:issue', { id })
    const fate = by.below(100)
    if (fate < 2) on(daysAfter(day, 25), (date) => ask('invoices:void', { id, date, reason: 'Written twice' }))
    else if (fate === 2) on(daysAfter(day, 25), (date) => giveUp(bakery, id, date))
    else if (fate < 7) on(daysAfter(day, 3), (date) => takeBack(bakery, id, date))
    else expectPayment(bakery, id, day)
  }
}

/** Plans a customer's payment, sometimes only of a part. */
export function expectPayment(bakery: Bakery, invoiceId: number, since: string): void {
  const { ask, by, on } = bakery
  on(daysAfter(since, 1 + by.below(45)), async (date) => {
    const { totals } = (await ask('invoices:get', { id: invoiceId })) ?? {}
    const owed = totals?.balance ?? 0
    if (owed <= 0) return
    const amount = by.below(12) ? owed : 1 + by.below(owed)
    if (by.below(12) === 0) return payByLink(bakery, invoiceId, date)
    const method = by.pick(['transfer', 'cheque', 'cash'])
    const depositAccountCode = method === 'transfer' ? '1000' : (await ask('deposits:account')).code
    await ask('invoices:payment', { invoiceId, date, amount, method, depositAccountCode })
    if (amount < owed) expectPayment(bakery, invoiceId, date)
  })
}

/** The customer pays by card through a pay link. */
async function payByLink({ ask, town }: Bakery, invoiceId: number, day: string): Promise<void> {
  const { linkId, amountCents } = await ask('pay:link', { invoiceId })
  const feeCents = 30 + Math.round(amountCents * 0.029)
  const { payment_intent } = town.stripe.visit(linkId, { feeCents, paysAt: day })
  town.charge({ id: `txn_${payment_intent}`, date: day, amountCents, feeCents, description: 'Card payment' })
}

/** The customer returns bread. The credit is used for the invoice or refunded, and the rest is still to be paid. */
async function takeBack(bakery: Bakery, invoiceId: number, day: string): Promise<void> {
  const { ask, by } = bakery
  const invoice = await ask('invoices:get', { id: invoiceId })
  if (!invoice) return
  const creditId = await ask('credits:create', {
    customerId: invoice.customer_id,
    memoDate: day,
    taxRateBp: invoice.tax_rate_bp,
    reason: 'Stale',
    lines: invoice.lines.slice(0, 1).map(({ description, qty_milli, unit_price_cents }) => ({
      description,
      qty: qty_milli,
      unitPrice: unit_price_cents,
      revenueAccountCode: '4000',
    })),
    issue: true,
  })
  const amount = (await ask('credits:get', { id: creditId }))?.totals.remaining ?? 0
  if (by.below(3)) await ask('credits:apply', { creditId, invoiceId, amount, date: day })
  else await ask('credits:refund', { creditId, amount, date: day })
  expectPayment(bakery, invoiceId, day)
}

/** Writes off an invoice. */
async function giveUp({ ask }: Bakery, invoiceId: number, day: string): Promise<void> {
  const invoice = await ask('invoices:get', { id: invoiceId })
  if (!invoice) return
  const { customer_id: customerId, totals } = invoice
  const creditId = await ask('credits:create', {
    customerId,
    memoDate: day,
    kind: 'writeoff',
    reason: 'Bankrupt',
    lines: [{ description: `Invoice ${invoice.number}`, unitPrice: totals.balance }],
    issue: true,
  })
  await ask('credits:apply', { creditId, invoiceId, amount: totals.balance, date: day })
}

/** Every evening, deposits the day's cheques and cash. */
export async function goToTheBank({ ask, by }: Bakery, day: string): Promise<void> {
  const waiting = (await ask('deposits:waiting', {})).rows
  if (!waiting.length) return
  const others = by.pick([[], [], [{ accountCode: '4900', amount: 1 + by.below(900), description: 'Tips' }]])
  const deposit = { date: day, paymentIds: waiting.map(({ id }) => id), others }
  const id = await ask('deposits:create', deposit)
  if (by.below(20)) return
  await ask('deposits:void', { id, date: day, reason: 'Counted wrong' })
  await ask('deposits:create', deposit)
}
