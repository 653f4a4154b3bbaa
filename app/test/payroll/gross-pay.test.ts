import { expect, test } from 'vitest'
import { employerBurden } from '../../src/core/payroll/pay/employer-burden'
import { computeLine, FLSA_WEEK_MILLI, type Work } from '../../src/core/payroll/pay/gross-pay'
import type { PayrollSettings } from '../../src/core/payroll/settings'
import { weeksInPeriod, workweekOf, workweeksIn } from '../../src/core/payroll/workweeks'
import { chance } from '../chance'

type Paid = Parameters<typeof computeLine>[0]

const paid = (payBasis: Paid['payBasis'], rate: number, more: Partial<Paid> = {}): Paid => ({
  payBasis,
  rate,
  periodsPerYear: null,
  otExempt: false,
  ...more,
})
const work = (more: Partial<Work>): Work => ({ weeks: [], units: 0, bonus: 0, ...more })
const hours = (...weeks: number[]): Partial<Work> => ({ weeks: weeks.map((each) => ({ hours: each * 1000 })) })

const HOURLY = paid('hourly', 2000)
const SALARY = paid('salary', 230_000, { periodsPerYear: 24 })
const DAY = paid('day', 28_000)

test.each<[what: string, Paid, Partial<Work>, figures: number[]]>([
  [
    'a bonus raises the premium of its week',
    paid('hourly', 2250),
    { weeks: [{ hours: 47_500 }, { hours: 32_000, bonus: 2500 }], bonus: 12_000 },
    [178_875, 14_500, 8911, 2376, 2516],
  ],
  ['a salary pays for a normal week only', SALARY, hours(44, 0), [230_000, 0, 15_923, 2654, 2654]],
  ['an exempt one for any', { ...SALARY, otExempt: true }, hours(44, 0), [230_000, 0, 0, 2654, 2654]],
  ['a short week of a salary is worth more an hour', SALARY, hours(20), [230_000, 0, 0, 5308]],
  ['a day rate is spread over the weeks', DAY, { ...hours(50, 22), units: 9000 }, [252_000, 0, 12_600, 2520, 5727]],
  ['a bonus raises the week it was earned in', HOURLY, { ...hours(45), bonus: 10_000 }, [90_000, 10_000, 5556, 2222]],
  ['and half of it an empty one', HOURLY, { ...hours(0, 45), bonus: 10_000 }, [90_000, 10_000, 5278, 0, 2111]],
  ['exactly forty hours have no overtime', HOURLY, hours(40), [80_000, 0, 0, 2000]],
  ['a little more has', HOURLY, hours(40.03), [80_060, 0, 30, 2000]],
  ['given overtime counts', HOURLY, { weeks: [{ hours: 38_000, overtime: 6000 }] }, [76_000, 0, 6000, 2000]],
  ['also when it is none', HOURLY, { weeks: [{ hours: 50_000, overtime: 0 }] }, [100_000, 0, 0, 2000]],
  [
    'days of a week are its own, and an empty week takes none',
    DAY,
    { weeks: [{ hours: 50_000, units: 5000 }, { hours: 40_000, units: 5000 }, {}] },
    [280_000, 0, 14_000, 2800, 3500, 0],
  ],
  ['no weeks, and still a bonus', HOURLY, { bonus: 5 }, [0, 5, 0]],
])('%s', (_, worker, given, [straight = 0, bonus = 0, premium = 0, ...rates]) => {
  const pay = computeLine(worker, work(given))
  expect(pay).toMatchObject({ straight, bonus, premium, gross: straight + bonus + premium })
  expect(pay.weeks.map(({ regularRate }) => regularRate)).toEqual(rates)
})

test('hours that are paid elsewhere count for the forty, and for what an hour of the week is worth', () => {
  const elsewhere = { hours: 0, earned: 0, before: 30_000 }
  expect(computeLine(SALARY, work(hours(20)), [elsewhere])).toMatchObject({ overtimeHours: 10_000, premium: 39_808 })
  const all = { hours: 50_000, earned: 110_000_000, before: 25_000 }
  expect(computeLine(HOURLY, work(hours(25)), [all])).toMatchObject({ overtimeHours: 10_000, premium: 11_000 })
})

test.each<[Partial<Record<keyof Work, unknown>>, string]>([
  [{ bonus: '5' }, 'A bonus has to be whole cents, zero or more'],
  [{ units: 0.5 }, 'Units have to be a whole number of thousandths'],
  [{ weeks: [{}, { hours: '40000' }] }, 'Week 2: hours have to be a whole number of thousandths'],
  [{ weeks: [{ overtime: -1 }] }, 'Week 1: overtime hours have to be a whole number of thousandths'],
  [{ weeks: [{ units: -1 }] }, 'Week 1: units have to be a whole number of thousandths'],
  [{ weeks: [{ bonus: 1.5 }] }, 'Week 1: a bonus has to be whole cents, zero or more'],
  [{ weeks: [{ hours: 5, overtime: 6 }] }, 'Week 1: overtime cannot be more hours than were worked'],
  [{ weeks: [{ hours: 2 ** 52 }, { hours: 2 ** 52 }] }, 'Amount is too large'],
])('%j is refused', (given, sentence) => {
  expect(() => computeLine(HOURLY, work(given as Partial<Work>))).toThrow(sentence)
})

/** The exact overtime premium of one week in cents, as a fraction: half the week's average rate for each extra hour. */
function exactPremium(worker: Paid, { weeks, units, bonus }: Work, place: number): [part: bigint, whole: bigint] {
  const { hours = 0, bonus: ofWeek = 0 } = weeks[place] as Record<'hours' | 'bonus', number>
  const [rate, count] = [BigInt(worker.rate), BigInt(weeks.length)]
  // All of these are multiplied by 52 and the number of weeks, so that they stay whole numbers.
  const straight = {
    hourly: rate * BigInt(hours) * 52n * count,
    day: rate * BigInt(units) * 52n,
    piece: rate * BigInt(units) * 52n,
    salary: rate * BigInt(worker.periodsPerYear ?? 26) * 1000n * count,
  }[worker.payBasis]
  const earned = straight + BigInt(ofWeek) * 1000n * 52n * count + BigInt(bonus) * 1000n * 52n
  const isSalary = worker.payBasis === 'salary'
  const overtime = BigInt(Math.max(0, hours - FLSA_WEEK_MILLI))
  const covered = BigInt(isSalary ? FLSA_WEEK_MILLI : Math.max(1, hours))
  return [earned * overtime * (isSalary ? 3n : 1n), 2000n * covered * 52n * count]
}

test('the premiums of ten thousand random lines are exact to the cent', () => {
  const by = chance(11)
  for (let times = 0; times < 10_000; times++) {
    const worker = paid(by.pick(['hourly', 'day', 'piece', 'salary']), 1 + by.below(400_000), {
      periodsPerYear: by.pick([52, 26, 24, 12, 7]),
    })
    const given = work({
      weeks: by.some(() => ({ hours: by.below(80_000), bonus: by.pick([0, by.below(50_000)]) })),
      units: by.below(20_000),
      bonus: by.pick([0, by.below(90_000)]),
    })
    for (const [place, { premium }] of computeLine(worker, given).weeks.entries()) {
      const [part, whole] = exactPremium(worker, given, place)
      // The premium may be at most half a cent from the exact value. An exact half may be rounded either way.
      const distance = 2n * (BigInt(premium) * whole - part)
      expect(distance >= -whole && distance <= whole, `${premium} for ${JSON.stringify([worker, given, place])}`).toBe(
        true,
      )
    }
  }
})

const NONE = { ssBp: 0, ssBaseCents: 0, medicareBp: 0, futaBp: 0, futaBaseCents: 0, sutaBp: 0, sutaBaseCents: 0 }
const settings = (more: Partial<PayrollSettings>): PayrollSettings => ({
  ...NONE,
  compBp: 0,
  otherBp: 0,
  wagesCode: '',
  taxesCode: '',
  liabilityCode: '',
  payFromCode: '',
  reviewedOn: '',
  ...more,
})
const RATES = settings({
  ssBp: 620,
  medicareBp: 145,
  futaBp: 60,
  futaBaseCents: 700_000,
  sutaBp: 270,
  sutaBaseCents: 900_000,
  compBp: 350,
})

test('the employer owes taxes on wages up to their bases, and nothing on a contractor', () => {
  const owed = { ss: 12_542, medicare: 2933, futa: 300, suta: 5462, comp: 7080, other: 0, total: 28_317 }
  expect(employerBurden(202_286, 650_000, 'employee', RATES)).toEqual(owed)
  expect(employerBurden(202_286, 950_000, 'employee', RATES)).toMatchObject({ futa: 0, suta: 0, total: 22_555 })
  expect(employerBurden(1000, 0, 'employee', settings({ medicareBp: 145 })).total).toBe(15)
  expect(employerBurden(202_286, 0, 'contractor', RATES).total).toBe(0)
})

test.each([
  ['2026-01-05', '2026-01-11', 1],
  ['2026-01-01', '2026-01-10', 1],
  ['2026-01-01', '2026-01-11', 2],
  ['2026-02-16', '2026-02-30', 2],
  ['2026-03-01', '2026-03-31', 4],
  ['2026-03-02', '2026-03-01', 1],
])('from %s to %s there are %i workweeks', (from, to, count) => expect(weeksInPeriod(from, to)).toBe(count))

test.each([
  ['2026-01-10', 0, '2026-01-04'],
  ['2026-01-11', 0, '2026-01-11'],
  ['2026-01-11', 1, '2026-01-05'],
  ['2026-01-11', 6, '2026-01-10'],
  ['2026-02-30', 0, '2026-03-01'],
  ['1969-12-31', 4, '1969-12-25'],
])('the workweek of %s that starts on weekday %i begins on %s', (date, day, start) => {
  expect(workweekOf(date, day)).toBe(start)
})

test.each([
  ['a week from Monday', '2027-02-01', '2027-02-07', ['2027-02-01']],
  ['two weeks from Friday', '2027-02-05', '2027-02-18', ['2027-02-05', '2027-02-12']],
  ['half a month', '2027-02-16', '2027-02-28', ['2027-02-14', '2027-02-21', '2027-02-28']],
  ['half a month of 14 days', '2028-02-16', '2028-02-29', ['2028-02-13', '2028-02-20', '2028-02-27']],
  [
    'a February of four weeks',
    '2027-02-01',
    '2027-02-28',
    ['2027-01-31', '2027-02-07', '2027-02-14', '2027-02-21', '2027-02-28'],
  ],
])('%s has the workweeks of its kind of period', (_, from, to, starts) => {
  expect(workweeksIn(from, to)).toEqual(starts)
})

test('a period that lasts until the year 9999 keeps nobody waiting for its workweeks', () => {
  expect(workweeksIn('2027-02-01', '9999-12-31').length).toBeLessThan(100)
})
