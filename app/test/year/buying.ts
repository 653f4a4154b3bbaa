/** The bakery's bills: they come in, and are paid when they are due. */
import { laterOf } from '../../src/core/dates'
import { type Bakery, daysAfter, FIRST_DAY } from './bakery'

const COSTS = ['6000', '6200', '6400', '6500', '6700', '6900', '6950']

export async function openOffice(bakery: Bakery): Promise<void> {
  for (const { id } of await bakery.ask('bills:list', {})) planPayment(bakery, id, FIRST_DAY)
}

export async function buy(bakery: Bakery, day: string): Promise<void> {
  const { ask, by, times, on } = bakery
  const vendors = await ask('vendors:list')
  for (let bill = times(4); bill > 0; bill--) {
    const id = await ask('bills:create', {
      vendorId: by.pick(vendors).id,
      // Some bills arrive days after their date.
      billDate: laterOf(`${day.slice(0, 8)}01`, daysAfter(day, -by.below(9))),
      lines: by.some(() => ({ accountCode: by.pick(COSTS), amount: 1 + by.below(9000) })),
    })
    await ask('classify:tag', { table: 'bills', id, classId: by.pick([1, 2, null]) })
    await ask('bills:enter', { id })
    const fate = by.below(60)
    if (fate === 0) on(daysAfter(day, 25), (date) => ask('bills:void', { id, date, reason: 'Entered twice' }))
    else if (fate < 4) await complain(bakery, id, day)
    else planPayment(bakery, id, day)
  }
  for (let order = times(0.5); order > 0; order--) await orderSupplies(bakery, by.pick(vendors).id, day)
}

/** The vendor gives a credit, which is used for the bill or refunded. */
async function complain(bakery: Bakery, billId: number, date: string): Promise<void> {
  const { ask, by } = bakery
  const bill = await ask('bills:get', { id: billId })
  if (!bill) return
  const amount = 1 + by.below(bill.totals.total)
  const creditId = await ask('vcredits:create', {
    vendorId: bill.vendor_id,
    creditDate: date,
    reason: 'Half of it was broken',
    lines: [{ accountCode: '6400', amount }],
    enter: true,
  })
  if (by.below(2)) await ask('vcredits:apply', { creditId, billId, amount, date })
  else await ask('vcredits:refund', { creditId, amount, date })
  planPayment(bakery, billId, date)
}

/** Orders supplies, which arrive in two deliveries and are billed afterwards. */
async function orderSupplies(bakery: Bakery, vendorId: number, day: string): Promise<void> {
  const { ask, by, on } = bakery
  const lines = by.some(() => ({ description: 'Boxes', accountCode: '6400', qty: 6000, unitPrice: 1 + by.below(900) }))
  const poId = await ask('po:create', { vendorId, orderDate: day, lines })
  await ask('po:send', { poId, on: day })
  const arrive = async (receivedOn: string, qty: number) => {
    const order = await ask('po:get', { id: poId })
    await ask('po:receive', { poId, receivedOn, lines: (order?.lines ?? []).map(({ id }) => ({ lineId: id, qty })) })
  }
  on(daysAfter(day, 3), (date) => arrive(date, 2000))
  on(daysAfter(day, 8), async (date) => {
    await arrive(date, 4000)
    const { billId } = await ask('po:bill', { poId, billDate: date, enter: true })
    planPayment(bakery, billId, date)
  })
}

/** Every week, prints the cheques that were written. */
export async function printCheques({ ask }: Bakery, day: string): Promise<void> {
  const checkIds = (await ask('checks:list', { status: 'to_print' })).map(({ id }) => id)
  if (!checkIds.length) return
  await ask('checks:print', { ids: checkIds, open: false })
  await ask('checks:markPrinted', { checkIds, on: day })
}

/** Plans the payment of a bill by cheque, transfer or card. Some cheques are voided, and the bill is paid later. */
export function planPayment(bakery: Bakery, billId: number, since: string): void {
  const { ask, by, on, town } = bakery
  on(daysAfter(since, 7 + by.below(20)), async (date) => {
    const amount = (await ask('bills:get', { id: billId }))?.totals.balance ?? 0
    if (amount <= 0) return
    const way = by.below(4)
    if (way === 0) {
      const { checkId: id } = await ask('checks:write', { billId, date })
      if (by.below(9)) return
      await ask('checks:void', { id, date, reason: 'Torn' })
      return planPayment(bakery, billId, date)
    }
    if (way === 1) town.buy({ date, amountCents: -amount, description: 'ONLINE SHOP' })
    await ask('bills:pay', { billId, date, amount, payAccountCode: way === 1 ? '2100' : '1000' })
  })
}
