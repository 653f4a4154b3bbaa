/** The office: bills come in, wait until they are due, and are paid. */
import { addDays } from '../../src/core/dates'
import { type Bakery, each } from './bakery'

const COSTS = ['6000', '6200', '6400', '6500', '6700', '6900', '6950']

export async function openOffice(bakery: Bakery): Promise<void> {
  const { ask } = bakery
  await each(await ask('bills:list', {}), async ({ id, totals }) => {
    if (totals.balance > 0) planPayment(bakery, id, '2025-01-01')
  })
}

export async function buy(bakery: Bakery, day: string): Promise<void> {
  const { ask, by, times } = bakery
  const vendors = await ask('vendors:list')
  for (let bill = times(4); bill > 0; bill--) {
    const id = await ask('bills:create', {
      vendorId: by.pick(vendors).id,
      billDate: day,
      lines: by.some(() => ({ accountCode: by.pick(COSTS), amount: 1 + by.below(9000) })),
    })
    await ask('classify:tag', { table: 'bills', id, classId: by.pick([1, 2, null]) })
    await ask('bills:enter', { id })
    if (by.below(60)) planPayment(bakery, id, day)
    else await ask('bills:void', { id, date: day, reason: 'Entered twice' })
  }
}

/** By cheque, by transfer or on the card. */
export function planPayment({ ask, by, on }: Bakery, billId: number, since: string): void {
  const day = addDays(since, 7 + by.below(20)) as string
  on(day, async () => {
    const amount = (await ask('bills:get', { id: billId }))?.totals.balance ?? 0
    if (amount <= 0) return
    const way = by.below(4)
    if (way === 0) await ask('checks:write', { billId, date: day })
    else await ask('bills:pay', { billId, date: day, amount, payAccountCode: way === 1 ? '2100' : '1000' })
  })
}
