/**
 * The bakery's catering: jobs are quoted, and then billed at once, by delivery or in stages. Hours are billed monthly.
 */
import { type Bakery, daysAfter } from './bakery'
import { BREADS } from './baking'
import { expectPayment, SALES_TAX_BP } from './selling'

export async function quote(bakery: Bakery, day: string): Promise<void> {
  const { ask, by, times, on } = bakery
  for (let quotes = times(0.8); quotes > 0; quotes--) {
    const customerId = by.pick(await ask('customers:list')).id
    const estimateId = await ask('estimates:create', {
      customerId,
      estimateDate: day,
      taxRateBp: SALES_TAX_BP,
      lines: by.some(() => ({ itemCode: by.pick(BREADS).code, qty: 1000 * (10 + by.below(20)) })),
    })
    await ask('estimates:send', { estimateId, on: day })
    on(daysAfter(day, 1 + by.below(9)), (date) => answer(bakery, { estimateId, customerId }, date))
  }
}

interface Quoted {
  estimateId: number
  customerId: number
}

async function answer(bakery: Bakery, { estimateId, customerId }: Quoted, day: string): Promise<void> {
  const { ask, by } = bakery
  if (by.below(4) === 0) {
    await ask('estimates:decide', { estimateId, outcome: 'declined', on: day, reason: 'Too dear' })
    return
  }
  await ask('estimates:decide', { estimateId, outcome: 'accepted', on: day })
  const code = `PARTY-${estimateId}`
  const jobId = await ask('jobs:create', { code, name: `Party ${estimateId}`, customerId, started: day })
  await ask('jobs:tag', { table: 'estimates', id: estimateId, jobId })
  await by.pick([billWhole, deliver, billInStages])(bakery, { estimateId, jobId }, day)
}

interface Won {
  estimateId: number
  jobId: number
}

async function billWhole(bakery: Bakery, { estimateId, jobId }: Won, day: string): Promise<void> {
  const invoiceId = await bakery.ask('estimates:convert', { estimateId, issueDate: day, issue: true })
  await finish(bakery, { invoiceId, jobId }, day)
}

/** Invoices an order in two parts. */
async function deliver(bakery: Bakery, { estimateId, jobId }: Won, day: string): Promise<void> {
  const { ask, on } = bakery
  const soId = await ask('orders:fromEstimate', { estimateId, orderDate: day })
  await ask('orders:open', { soId, on: day })
  const [first] = (await ask('orders:get', { id: soId }))?.lines ?? []
  if (!first) return
  const send = async (date: string, lines?: { soLineId: number; qty: number }[]) => {
    const { invoiceId } = await ask('orders:invoice', { soId, issueDate: date, taxRateBp: SALES_TAX_BP, lines })
    await ask('invoices:issue', { id: invoiceId })
    await finish(bakery, { invoiceId, jobId }, date)
  }
  await send(day, [{ soLineId: first.id, qty: 4000 }])
  on(daysAfter(day, 4), (date) => send(date))
}

async function billInStages(bakery: Bakery, { estimateId, jobId }: Won, day: string): Promise<void> {
  const { ask, on } = bakery
  const shares = { 'To begin with': 3333, 'On the day': 6667 }
  const schedule = Object.entries(shares).map(([name, percentBp]) => ({ name, percentBp }))
  const stages = await ask('progress:setStages', { estimateId, stages: schedule })
  for (const [at, { id: stageId }] of stages.entries()) {
    on(daysAfter(day, at * 10), async (date) => {
      const { invoiceId } = await ask('progress:bill', { estimateId, stageId, issueDate: date, issue: true })
      await finish(bakery, { invoiceId, jobId }, date)
    })
  }
}

/** Assigns the invoice, and sometimes a bill, to the job. */
async function finish(bakery: Bakery, { invoiceId, jobId }: { invoiceId: number; jobId: number }, day: string) {
  const { ask, by } = bakery
  await ask('jobs:tag', { table: 'invoices', id: invoiceId, jobId })
  const [bill] = (await ask('jobs:taggable', { limit: 1 })).bills
  if (bill && by.below(2)) await ask('jobs:tag', { table: 'bills', id: bill.id, jobId })
  expectPayment(bakery, invoiceId, day)
}

/** At the end of the month, bills the hours that were worked for customers. */
export async function billHours(bakery: Bakery, day: string): Promise<void> {
  const { ask, by } = bakery
  const { byCustomer } = await ask('time:unbilled', { through: day })
  for (const { customerId } of byCustomer) {
    if (customerId === null) continue
    const group = by.pick(['item', 'day', 'entry'] as const)
    const { invoiceId } = await ask('time:bill', { customerId, issueDate: day, through: day, group })
    await ask('invoices:issue', { id: invoiceId })
    expectPayment(bakery, invoiceId, day)
  }
  for (const { job } of (await ask('jobs:list', { status: 'open' })).rows) {
    if (by.below(2)) await ask('jobs:setStatus', { jobId: job.id, status: 'done', on: day })
  }
}
