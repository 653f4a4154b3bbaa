/**
 * What somebody has earned: straight time, bonuses, and the premium on overtime. Overtime is a matter of each workweek,
 * and its premium of all that the week earned, so a bonus raises it too. What is withheld is never worked out here.
 *
 * Hours and units are thousandths. What a week earned is carried in thousandths of a cent, and rounded only at the end.
 */
import { wholeFrom } from '../input'
import { checkedSize, roundCents, shareHalfAway, sumOf } from '../ledger/money'
import type { PayBasis, WorkerView } from './workers'

/** The hours of a workweek beyond which hours are overtime. */
export const FLSA_WEEK_MILLI = 40_000

const WEEKS_PER_YEAR = 52
const USUAL_PERIODS_PER_YEAR = 26

/** One workweek, as it is typed. */
export interface WorkWeek {
  /** Its first day. */
  start?: string | null
  hours?: number | null
  /** Hours of the same workweek that are paid elsewhere. They count for the forty. */
  before?: number | null
  /** Takes the place of what the hours over forty come to. */
  overtime?: number | null
  /** Cents earned in that week. */
  bonus?: number | null
  /** Whether its hours are paid without having been worked, as for a day of sickness. They count for no overtime. */
  absent?: boolean | null
}

/** What a pay run line pays for. */
export interface Work {
  weeks: WorkWeek[]
  /** Days or units, for those who are paid by them. */
  units: number
  /** Cents, spread evenly over the weeks. */
  bonus: number
}

type CheckedWeek = Record<'hours' | 'overtime' | 'bonus', number> & Pick<WorkWeek, 'start' | 'before'>

export interface PaidWeek extends CheckedWeek {
  straight: number
  /** Cents for an hour, all that the week earned taken together. */
  regularRate: number
  premium: number
}

export interface GrossPay {
  basis: PayBasis
  rate: number
  exempt: boolean
  weekCount: number
  hours: number
  overtimeHours: number
  units: number
  straight: number
  bonus: number
  premium: number
  gross: number
  weeks: PaidWeek[]
}

type Paid = Pick<WorkerView, 'payBasis' | 'rate' | 'periodsPerYear' | 'otExempt'>

/** Works out the gross pay for some work, or refuses what cannot have been worked. */
export function computeLine(worker: Paid, work: Work): GrossPay {
  const { payBasis: basis, rate, otExempt: exempt } = worker
  const lineBonus = strictly(work.bonus, 'A bonus has to be whole cents, zero or more')
  const units = strictly(work.units, 'Units have to be a whole number of thousandths')
  const checked = work.weeks.map((week, place) => checkWeek(week, `Week ${place + 1}`, exempt))
  const hours = sumOf(checked, (week) => week.hours)
  const isPart = hours > 0 && checked.some(({ before }) => before)
  const line = { units, lineBonus, weekCount: checked.length, hours: isPart ? hours : null }
  const weeks = checked.map((week) => payWeek(worker, week, line))

  const paidFor = { hourly: hours, day: units, piece: units, salary: 1000 }[basis]
  const pay = {
    straight: shareHalfAway(rate, paidFor, 1000),
    bonus: lineBonus + sumOf(weeks, (week) => week.bonus),
    premium: sumOf(weeks, (week) => week.premium),
  }
  return {
    basis,
    rate,
    exempt,
    weekCount: weeks.length,
    hours,
    overtimeHours: sumOf(weeks, (week) => week.overtime),
    units,
    ...pay,
    gross: checkedSize(pay.straight + pay.bonus + pay.premium),
    weeks,
  }
}

/** Takes no text for a number, as `wholeFrom` does: the weeks are stored as they came. */
const strictly = (given: unknown, refusal: string): number =>
  wholeFrom(typeof given === 'number' ? given : null, refusal, 0)

function checkWeek(week: WorkWeek, name: string, exempt: boolean): CheckedWeek {
  const hours = strictly(week.hours ?? 0, `${name}: hours have to be a whole number of thousandths`)
  const before = strictly(week.before ?? 0, `${name}: hours paid elsewhere have to be a whole number of thousandths`)
  const given = strictly(
    week.overtime ?? Math.min(hours, Math.max(0, before + hours - FLSA_WEEK_MILLI)),
    `${name}: overtime hours have to be a whole number of thousandths`,
  )
  const bonus = strictly(week.bonus ?? 0, `${name}: a bonus has to be whole cents, zero or more`)
  const overtime = exempt ? 0 : given
  if (overtime > hours) throw new Error(`${name}: overtime cannot be more hours than were worked`)
  return { ...(week.start && { start: week.start }), hours, ...(before && { before }), overtime, bonus }
}

/** What the whole line has, and each of its weeks a share in. */
interface Shared {
  units: number
  lineBonus: number
  weekCount: number
  /** Those of all its weeks, where one is only a part of its workweek: then days and units fall on the weeks by them. */
  hours: number | null
}

function payWeek(worker: Paid, week: CheckedWeek, line: Shared): PaidWeek {
  const { straight, covered } = straightTime(worker, week, line)
  const earned = straight + week.bonus * 1000 + (line.lineBonus * 1000) / line.weekCount
  // Straight time has paid an hour of overtime once already, but for a salary: that pays for a normal week.
  const halves = worker.payBasis === 'salary' ? 3 : 1
  return {
    ...week,
    straight: roundCents(straight, 1000),
    regularRate: covered > 0 ? roundCents(earned, covered) : 0,
    premium: week.overtime > 0 ? roundCents(earned * week.overtime * halves, 2000 * covered) : 0,
  }
}

/** What a week earned before bonus and premium, and the hours that this has paid for. */
function straightTime({ payBasis, rate, periodsPerYear }: Paid, { hours, before }: CheckedWeek, line: Shared) {
  if (payBasis === 'hourly') return { straight: rate * hours, covered: hours }
  if (payBasis !== 'salary') {
    const straight = line.hours ? (rate * line.units * hours) / line.hours : (rate * line.units) / line.weekCount
    return { straight, covered: hours }
  }
  return {
    straight: (rate * (periodsPerYear || USUAL_PERIODS_PER_YEAR) * 1000) / WEEKS_PER_YEAR,
    covered: Math.min((before ?? 0) + hours, FLSA_WEEK_MILLI) || FLSA_WEEK_MILLI,
  }
}
