/** Fills the books with a year of a small bakery, for tests that look at screens in use. */
import { addDays, today } from '../../src/core/dates'
import type { Program } from './program'

type Ask = Program['ask']

export async function trade(ask: Ask): Promise<void> {
  const ago = (days: number) => addDays(today(), -days)
  const post = (date: string, memo: string, debitCode: string, creditCode: string, cents: number) =>
    ask('entries:post', {
      date,
      memo,
      lines: [
        { code: debitCode, debit: cents },
        { code: creditCode, credit: cents },
      ],
    })

  await post(ago(365), 'Opening capital', '1000', '3000', 1_800_000)
  for (let week = 51; week >= 0; week--) {
    const season = 1 + 0.35 * Math.sin(week / 8)
    await post(ago(week * 7), 'Counter sales of the week', '1000', '4000', Math.round(412_350 * season))
    await post(ago(week * 7 + 2), 'Flour, butter and yeast', '5000', '1000', Math.round(148_120 * season))
    if (week % 4 === 0) {
      await post(ago(week * 7 + 1), 'Rent, 14 Harbour Street', '6600', '1000', 310_000)
      await post(ago(week * 7 + 1), 'Wages', '6810', '1000', 684_000)
    }
  }
  await sell(ask, ago)
  await buy(ask, ago)
  const oven = { name: 'Deck oven', acquiredDate: ago(26), cost: 2_845_000, lifeMonths: 120 }
  await ask('assets:create', oven)
  await stockUp(ask)
  await promise(ask, ago)
  await work(ask, ago)
  await lookAfter(ask, ago)
}

async function sell(ask: Ask, ago: (days: number) => string): Promise<void> {
  const invoices: [customer: string, issuedDaysAgo: number, cents: number, paid?: number][] = [
    ['Grand Pier Hotel', 76, 312_500],
    ['Café Solvej & Daughters', 48, 86_240, 40_000],
    ['Saturday Market Association of the Old Harbour and Fishmongers’ Quay', 41, 54_000],
    ['Lighthouse School', 38, 129_900],
    ['Brannigan Weddings', 33, 245_000],
    ['Grand Pier Hotel', 12, 312_500],
    ['Café Solvej & Daughters', 90, 91_300, 91_300],
  ]
  for (const [name, days, unitPrice, paid] of invoices) {
    const known = (await ask('customers:list')).find((customer) => customer.name === name)
    const customerId = known?.id ?? (await ask('customers:create', { name }))
    const lines = [{ description: 'Pastries and sourdough', unitPrice, revenueAccountCode: '4000' }]
    const id = await ask('invoices:create', { customerId, issueDate: ago(days), lines })
    await ask('invoices:issue', { id })
    if (paid) await ask('invoices:payment', { invoiceId: id, date: ago(days - 10), amount: paid })
  }
  const customerId = await ask('customers:create', { name: 'Harbour Rowing Club' })
  const lines = [{ description: 'Regatta breakfast', qty: 60_000, unitPrice: 950, revenueAccountCode: '4000' }]
  await ask('invoices:create', { customerId, issueDate: today(), lines })
  await settle(ask)
}

/** Leaves one payment that is not deposited, and a credit note. */
async function settle(ask: Ask): Promise<void> {
  const [newest] = await ask('invoices:list', { status: 'issued', limit: 1 })
  const { id: invoiceId, customer_id: customerId } = newest as { id: number; customer_id: number }
  await ask('invoices:payment', { invoiceId, date: today(), amount: 25_000, depositAccountCode: '1100' })
  const lines = [{ description: 'Two trays came back', unitPrice: 4_800, revenueAccountCode: '4000' }]
  const id = await ask('credits:create', { customerId, memoDate: today(), reason: 'Soaked croissants', lines })
  await ask('credits:issue', { id })
}

async function buy(ask: Ask, ago: (days: number) => string): Promise<void> {
  const bills: [vendor: string, reference: string, billedDaysAgo: number, accountCode: string, cents: number][] = [
    ['Northern Mill Company', 'NM-20418', 34, '5000', 184_220],
    ['City Water and Power', '', 30, '6990', 48_219],
    ['Brannigan & Søn Restaurant Equipment', 'R/1187', 26, '1500', 2_845_000],
    ['Northern Mill Company', 'NM-20602', 6, '5000', 171_900],
  ]
  for (const [name, reference, days, accountCode, amount] of bills) {
    const known = (await ask('vendors:list')).find((vendor) => vendor.name === name)
    const vendorId = known?.id ?? (await ask('vendors:create', { name }))
    const id = await ask('bills:create', { vendorId, reference, billDate: ago(days), lines: [{ accountCode, amount }] })
    await ask('bills:enter', { id })
  }
  await deal(ask)
}

/** Adds a cheque to print, a vendor credit and a purchase order. */
async function deal(ask: Ask): Promise<void> {
  const [{ id: vendorId = 0 } = {}] = (await ask('vendors:list')).filter(({ name }) => name === 'Northern Mill Company')
  const lines = [{ accountCode: '5000', amount: 9_640, description: 'Rye flour' }]
  const billId = await ask('bills:create', { vendorId, billDate: today(), lines, enter: true })
  await ask('checks:write', { billId, date: today() })
  await ask('vcredits:create', { vendorId, creditDate: today(), reason: 'Two damp bags', lines, enter: true })
  const ordered = [{ description: 'Rye flour, 25 kg', accountCode: '5000', qty: 40_000, unitPrice: 2_410 }]
  await ask('po:send', { poId: await ask('po:create', { vendorId, orderDate: today(), lines: ordered }) })
}

async function stockUp(ask: Ask): Promise<void> {
  const items: [code: string, name: string, unitPrice: number, qty: number, costCents: number][] = [
    ['TIN-S', 'Shortbread tin, small', 1_250, 48_000, 24_960],
    ['TIN-L', 'Shortbread tin with a view of the harbour, large', 2_400, 24_000, 26_880],
    ['APRON', 'Linen apron', 3_900, 6_000, 10_200],
  ]
  const vendorId = await ask('vendors:create', { name: 'Tinsmith & Daughter' })
  for (const [code, name, unitPrice] of items) {
    await ask('items:create', { code, name, unitPrice, revenueAccountCode: '4000' })
    await ask('stock:track', { itemCode: code })
  }
  const lines = items.map(([itemCode, , , qty, amount]) => ({ itemCode, qty, amount }))
  await ask('bills:enter', { id: await ask('bills:create', { vendorId, billDate: today(), lines }) })
}

/** Adds a quote that has expired, and an order with more than there is in stock. */
async function promise(ask: Ask, ago: (days: number) => string): Promise<void> {
  const lines = [{ itemCode: 'APRON', qty: 12_000 }]
  const estimate = {
    customerId: 1,
    estimateDate: ago(60),
    validDays: 30,
    taxRateBp: 825,
    memo: 'With the crest.',
    lines,
  }
  await ask('estimates:send', { estimateId: await ask('estimates:create', estimate) })
  await ask('orders:create', { customerId: 1, orderDate: ago(20), promisedDate: ago(6), status: 'open', lines })
}

/** Adds a job with logged hours, some without a rate, and two pay runs: one posted and one draft. */
async function work(ask: Ask, ago: (days: number) => string): Promise<void> {
  await ask('workers:create', { name: 'Maya Lind', role: 'Head baker', rate: 2850 })
  await ask('workers:create', { name: 'Tom Reed', role: 'Painter', kind: 'contractor', payBasis: 'day', rate: 32_000 })
  await ask('time:setRate', { workerId: 1, rate: 5200 })
  const jobId = await ask('jobs:create', { code: 'REGATTA', name: 'Stall at the regatta', customerId: 1 })
  for (const workerId of [1, 2]) await ask('time:log', { workerId, date: today(), hours: 7500, jobId })
  for (const weeks of [1, 0]) {
    const period = { periodStart: ago(7 * weeks + 6), periodEnd: ago(7 * weeks), payDate: ago(7 * weeks) }
    const runId = await ask('payrun:create', { ...period, remit: 'self' })
    await ask('payrun:addLine', { runId, workerId: 1, jobId, weeks: [{ hours: 44_000 }], withheld: 21_000 })
    await ask('payrun:addLine', { runId, workerId: 2, units: 3000 })
    if (weeks === 1) await ask('payrun:post', { runId })
  }
}

/** Adds rent that is due, insurance that is not due yet, and an unfinished reconciliation. */
async function lookAfter(ask: Ask, ago: (days: number) => string): Promise<void> {
  const lines = [
    { accountCode: '6600', debit: 310_000 },
    { accountCode: '1000', credit: 310_000 },
  ]
  await ask('recurring:create', { name: 'Rent, 14 Harbour Street', frequency: 'monthly', startDate: ago(40), lines })
  const premium = [{ accountCode: '6700', amount: 48_000 }]
  const insurance = {
    kind: 'bill',
    vendorId: 1,
    frequency: 'yearly',
    startDate: ago(-20),
    reference: 'POL-88',
  } as const
  await ask('recurring:create', { name: 'Insurance of the van', ...insurance, lines: premium })
  const [{ id: accountId = 0 } = {}] = (await ask('accounts:list')).filter(({ code }) => code === '1000')
  const statement = { accountId, statementDate: ago(330), openingCents: 0, closingCents: 1_800_000 }
  const id = await ask('recon:start', statement)
  const [first] = (await ask('recon:status', { id })).lines
  await ask('recon:clear', { id, lineId: first?.line_id ?? 0 })
}
