/**
 * Works out gross pay: straight time, bonuses, and the premium for overtime. Overtime is counted for each workweek, and
 * its premium is based on all that the week earned, bonuses included. Withholding is never worked out.
 *
 * Hours and units are in thousandths. What a week earned is carried in thousandths of a cent, and rounded only at the
 * end.
 */
import { wholeFrom } from '../input'
import { checkedSize, roundCents, shareHalfAway, sumOf } from '../ledger/money'
import type { PayBasis, WorkerView } from './workers'

/** Hours beyond these in a workweek are overtime. In thousandths: 40 hours. */
export const FLSA_WEEK_MILLI = 40_000

const WEEKS_PER_YEAR = 52
const USUAL_PERIODS_PER_YEAR = 26

/** One workweek, as it is typed. */
export interface WorkWeek {
  /** Its first day. */
  start?: string | null
  hours?: number | null
  /** Hours of the same workweek that another line or pay run pays. They count towards the forty. */
  before?: number | null
  /** The hours of overtime, if they are not simply those over forty. */
  overtime?: number | null
  /** Cents earned in that week. */
  bonus?: number | null
  /** Whether the hours are paid but were not worked, as on a sick day. Such hours are never overtime. */
  absent?: boolean | null
}

/** What a pay run line pays for. */
export interface Work {
  weeks: WorkWeek[]
  /** Days or units, for those who are paid by them. */
  units: number
  /** Cents, spread evenly over the weeks. */
  bonus: number
  /** What the worker's other lines earn in each of these weeks. */
  others?: Earned[]
}

/** What a workweek earned without premiums, in thousandths of a cent, and the hours worked for it. */
export interface Earned {
  earned: number
  hours: number
}

type CheckedWeek = Record<'hours' | 'overtime' | 'bonus', number> & Pick<WorkWeek, 'start' | 'before'>

export interface PaidWeek extends CheckedWeek {
  straight: number
  /** What an hour of the week earned on average, bonuses included. In cents. */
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

/** Works out the gross pay for a line's work. Throws where the figures are impossible. */
export function computeLine(worker: Paid, work: Work): GrossPay {
  const { payBasis: basis, rate, otExempt: exempt } = worker
  const { checked, line } = checkWork(worker, work)
  const { units, lineBonus } = line
  const hours = sumOf(checked, (week) => week.hours)
  const weeks = checked.map((week, place) => payWeek(worker, week, line, work.others?.[place]))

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

/**
 * What each week of a line counts for in the regular rate of the same workweek on other lines. Its bonus always does,
 * and its straight time only with hours that were worked. Every line has the whole salary already.
 */
export function earnedByWeek(worker: Paid, work: Work): Earned[] {
  const { checked, line } = checkWork(worker, work)
  return checked.map((week, place) => {
    const isWorked = week.hours > 0 && !work.weeks[place]?.absent && worker.payBasis !== 'salary'
    const straight = isWorked ? straightTime(worker, week, line).straight : 0
    return { earned: straight + bonusIn(week, line), hours: isWorked ? week.hours : 0 }
  })
}

function checkWork({ otExempt }: Paid, work: Work): { checked: CheckedWeek[]; line: Shared } {
  const lineBonus = strictly(work.bonus, 'A bonus has to be whole cents, zero or more')
  const units = strictly(work.units, 'Units have to be a whole number of thousandths')
  const checked = work.weeks.map((week, place) => checkWeek(week, `Week ${place + 1}`, otExempt))
  const hours = sumOf(checked, (week) => week.hours)
  const isPart = hours > 0 && checked.some(({ before }) => before)
  return { checked, line: { units, lineBonus, weekCount: checked.length, hours: isPart ? hours : null } }
}

/** Reads a whole number, and unlike `wholeFrom` refuses text such as "5": the weeks are stored just as they came. */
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

/** Figures of the whole line, of which each week gets its share. */
interface Shared {
  units: number
  lineBonus: number
  weekCount: number
  /**
   * The hours of all its weeks, where another line or run pays a part of one. Days and units are then shared out by
   * hours, and otherwise evenly.
   */
  hours: number | null
}

function payWeek(worker: Paid, week: CheckedWeek, line: Shared, others: Earned = { earned: 0, hours: 0 }): PaidWeek {
  const { straight, covered: ownHours } = straightTime(worker, week, line)
  const covered = ownHours + others.hours
  const earned = straight + bonusIn(week, line) + others.earned
  // Straight time has already paid each hour of overtime once, so the premium is half an hour's pay. A salary pays only
  // for a normal week, so there it is one and a half.
  const halves = worker.payBasis === 'salary' ? 3 : 1
  return {
    ...week,
    straight: roundCents(straight, 1000),
    regularRate: covered > 0 ? roundCents(earned, covered) : 0,
    premium: week.overtime > 0 ? roundCents(earned * week.overtime * halves, 2000 * covered) : 0,
  }
}

const bonusIn = ({ bonus }: CheckedWeek, { lineBonus, weekCount }: Shared): number =>
  bonus * 1000 + (lineBonus * 1000) / weekCount

/** What a week earned without bonus and premium, and the hours that this pays for. */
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
