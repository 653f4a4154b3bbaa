/** Whoever is paid by the day gets the same, however the hours were written down. */
import { beforeAll, expect, test } from 'vitest'
import { addDays, daysBetween, monthEnd } from '../../src/core/dates'
import { groupedBy } from '../../src/core/grouping'
import { createJob } from '../../src/core/jobs/jobs'
import type { Books } from '../../src/core/ledger/books'
import { sumOf } from '../../src/core/ledger/money'
import { logTime } from '../../src/core/payroll/hours/time-entries'
import { createPayRun, deletePayRun } from '../../src/core/payroll/pay/pay-runs'
import { addRunLine } from '../../src/core/payroll/pay/run-lines'
import { postPayRun } from '../../src/core/payroll/pay/run-posting'
import { getPayRun } from '../../src/core/payroll/pay/run-view'
import { payFromTime, payrollHours } from '../../src/core/payroll/pay/timesheet-pay'
import { createWorker } from '../../src/core/payroll/workers'
import { newBooks } from '../books'
import { chance } from '../chance'

let db: Books

beforeAll(() => {
  db = newBooks()
  for (const code of ['ROOF', 'YARD']) createJob(db, { code, name: code })
})

interface Job {
  rate: number
  from: string
  to: string
  bonus: number
  /** The thousandths of hours on each day that was worked. */
  hours: Record<string, number>
}

/** Pays the same work in every way, each on a draft of its own. */
function payEveryWay({ rate, from, to, bonus, hours }: Job) {
  const workerId = createWorker(db, { name: `From ${from} for ${rate}`, payBasis: 'day', rate })
  for (const [place, date] of Object.keys(hours).entries()) {
    logTime(db, { workerId, date, hours: hours[date] as number, jobId: [null, 1, 2][place % 3] })
  }
  const { detail } = payrollHours(db, { workerId, from, to })
  const weeks = detail.map(({ start, hours, days }) => ({ start, hours, units: days }))
  const halves = weeks.map((week) => ({ ...week, hours: Math.floor(week.hours / 2), units: week.units / 2 }))
  const rest = weeks.map((week, place) => ({ ...halves[place], hours: Math.ceil(week.hours / 2) }))
  const timesheet = { workerId, from, to, weeks, bonus }

  const on = (write: (runId: number) => unknown) => {
    const runId = createPayRun(db, { periodStart: from, periodEnd: to, payDate: to })
    write(runId)
    const { totals, lines } = getPayRun(db, runId)
    deletePayRun(db, runId)
    return { ...totals, roundings: lines.length * (1 + weeks.length) }
  }
  return {
    'typed on one line': on((runId) => addRunLine(db, { runId, workerId, weeks, bonus })),
    'typed on two': on((runId) => {
      addRunLine(db, { runId, workerId, weeks: halves, bonus })
      addRunLine(db, { runId, workerId, weeks: rest })
    }),
    'from the timesheet': on((runId) => payFromTime(db, { runId, ...timesheet })),
    'from the timesheet, by job': on((runId) => payFromTime(db, { runId, ...timesheet, byJob: true })),
  }
}

test('ten days in weeks of 50 and 40 hours earn the overtime of the first, in a half month that touches a third', () => {
  const day = (date: number, hours: number) => [`2026-11-${String(date).padStart(2, '0')}`, hours]
  const hours = [2, 3, 4, 5, 6].flatMap((date) => [day(date, 10_000), day(date + 7, 8000)])
  const half = { rate: 28_000, from: '2026-11-01', to: '2026-11-15', bonus: 0 }
  const paid = payEveryWay({ ...half, hours: Object.fromEntries(hours.sort()) })
  for (const [way, figures] of Object.entries(paid)) {
    expect(figures, way).toMatchObject({ premium: 14_000, gross: 294_000 })
  }
})

test('random days are paid the same in every way, and as the law has it', () => {
  const by = chance(49)
  for (let times = 0; times < 60; times++) {
    const month = `2026-${String(1 + by.below(12)).padStart(2, '0')}`
    const from = by.pick([`${month}-01`, `${month}-16`])
    const to = by.pick([`${month}-15`, monthEnd(month) as string])
    const days = Array.from({ length: 1 + (daysBetween(from, to) ?? -1) }, (_, place) => addDays(from, place))
    const worked = days.filter(() => by.below(4) > 0)
    if (!worked.length) continue
    const job = { rate: 10_000 + by.below(40_000), from, to, bonus: by.pick([0, by.below(30_000)]) }
    const hours = Object.fromEntries(worked.map((date) => [date, 4000 + by.below(9000)]))

    const sundayOf = (date: string) => addDays(date, -new Date(date).getUTCDay()) as string
    const weeks = [...groupedBy(worked, sundayOf).values()]
    const premium = sumOf(weeks, (week) => {
      const inWeek = sumOf(week, (date) => hours[date] as number)
      const earned = job.rate * week.length + job.bonus / weeks.length
      return (earned / inWeek) * Math.max(0, inWeek - 40_000) * 0.5
    })
    const gross = job.rate * worked.length + job.bonus + premium
    for (const [way, paid] of Object.entries(payEveryWay({ ...job, hours }))) {
      // Each line rounds its own figures to the cent.
      expect(Math.abs(paid.gross - gross), `${way}: ${JSON.stringify(job)}`).toBeLessThanOrEqual(paid.roundings / 2)
    }
  }
})

test('nine hours on every weekday earn their overtime in full, though half months cut the weeks', () => {
  const rate = 27_000
  const workerId = createWorker(db, { name: 'Cut weeks', payBasis: 'day', rate })
  const months = ['2026-01', '2026-02', '2026-03', '2026-04', '2026-05', '2026-06']
  const halves = months.flatMap((month) => [
    [`${month}-01`, `${month}-15`],
    [`${month}-16`, monthEnd(month) as string],
  ])
  const premiums = halves.map(([from = '', to = '']) => {
    for (let date = from; date <= to; date = addDays(date, 1)) {
      if (new Date(date).getUTCDay() % 6) logTime(db, { workerId, date, hours: 9000 })
    }
    const runId = createPayRun(db, { periodStart: from, periodEnd: to, payDate: to })
    const weeks = payrollHours(db, { workerId, from, to }).detail.map(({ start, days }) => ({ start, units: days }))
    payFromTime(db, { runId, workerId, from, to, weeks })
    postPayRun(db, { runId })
    return getPayRun(db, runId).totals.premium
  })
  // A day pays 270.00 for nine hours, so half an hour's pay is 15.00. From Monday, 5 January, to Friday, 26 June, there
  // are 25 full weeks with five hours of overtime each. The two days before and after have none.
  expect(sumOf(premiums, (premium) => premium)).toBe(25 * 5 * 1500)
})
