/** The bakery's workers: they log hours, and are paid twice a month. */
import type { Bakery } from './bakery'

export async function hire({ ask }: Bakery): Promise<void> {
  await ask('workers:create', { name: 'Ada', rate: 1850 })
  await ask('workers:create', { name: 'Bo', payBasis: 'salary', rate: 180_050, periodsPerYear: 24, otExempt: true })
  await ask('workers:create', { name: 'Cy', kind: 'contractor', payBasis: 'day', rate: 20_033 })
  for (const name of ['Di', 'Ed', 'Flo']) await ask('workers:create', { name, rate: 1675 })
  await ask('payroll:setSettings', { sutaBp: 275, compBp: 333 })
}

/** The workers who are paid by the hour. */
const BY_HOUR = [1, 4, 5, 6]

export async function work({ ask, by, times }: Bakery, day: string): Promise<void> {
  const jobs = (await ask('jobs:list', { status: 'open' })).rows
  for (let shift = times(5); shift > 0; shift--) {
    const jobId = by.below(3) ? null : (by.pick(jobs)?.job.id ?? null)
    const hours = 500 * (4 + by.below(15))
    await ask('time:log', { workerId: by.pick(BY_HOUR), date: day, hours, jobId, rate: 4500 })
  }
}

/** Pays for the half month that ends on this day. */
export async function payWages({ ask, by }: Bakery, periodEnd: string): Promise<void> {
  const periodStart = `${periodEnd.slice(0, 8)}${periodEnd.endsWith('15') ? '01' : '16'}`
  const runId = await ask('payrun:create', { periodStart, periodEnd, payDate: periodEnd, remit: 'self' })
  await ask('payrun:addLine', { runId, workerId: 2, withheld: 30_000 })
  const { rows: jobs } = await ask('jobs:list', { status: 'open' })
  for (const jobId of [null, ...jobs.slice(0, 3).map(({ job }) => job.id)]) {
    await ask('payrun:addLine', { runId, workerId: 3, jobId, units: 1000 * by.below(3) + 500 })
  }
  for (const workerId of BY_HOUR) {
    const period = { workerId, from: periodStart, to: periodEnd }
    const { totalMilli } = await ask('time:payrollHours', period)
    if (totalMilli) await ask('time:pay', { runId, ...period, withheld: by.below(2000) })
  }
  await ask('payrun:post', { runId })
}
