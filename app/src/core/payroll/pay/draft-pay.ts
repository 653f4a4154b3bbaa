/** Works out what the lines of a draft pay run come to, with the workers' present rates and the present settings. */
import type { Books } from '../../ledger/books'
import type { PayrollSettings } from '../settings'
import type { WorkerView } from '../workers'
import { employerBurden, type PayrollBurden } from './employer-burden'
import { computeLine, type GrossPay, type Work } from './gross-pay'
import { ytdGross } from './paid-lines'
import type { PayRun } from './pay-runs'
import type { PayRunLineRow } from './run-lines'
import { type DatedWeek, datedWeeks, recordEarnings, weekRecords } from './week-records'

/** What a line comes to. Cents. */
export interface LineFigures {
  pay: GrossPay
  burden: PayrollBurden
  /** What the worker was paid before in the same calendar year, for the taxes that have a wage base. */
  ytdBefore: number
  /** Gross pay with the employer's burden: what the work costs. */
  loaded: number
  /** Gross pay less what is withheld. */
  net: number
}

/** A line as it was written, and its worker. */
export interface Written {
  worker: WorkerView
  line: PayRunLineRow
}

/** Works out the lines in order, since what one line pays counts for those below it. */
export function draftFigures(db: Books, run: PayRun, settings: PayrollSettings, written: Written[]): LineFigures[] {
  const recordOf = weekRecords(db)
  const lines = written.map(({ worker, line }) => {
    const work = workOf(worker, line, run)
    return { worker, line, work, records: work.weeks.map(({ start }) => recordOf(worker.id, start)) }
  })
  // Overtime is paid by what the whole week has earned, also on the lines below. So all earnings are recorded first.
  for (const { worker, work, records } of lines) recordEarnings(records, worker, work)
  const paidOnRun = new Map<number, number>()
  return lines.map(({ worker, line, work, records }) => {
    const pay = computeLine(worker, work, records)
    const onRun = paidOnRun.get(worker.id) ?? 0
    paidOnRun.set(worker.id, onRun + pay.gross)
    const ytdBefore = ytdGross(db, worker.id, run.payDate.slice(0, 4)) + onRun
    const burden = employerBurden(pay.gross, ytdBefore, worker.kind, settings)
    return { pay, burden, ytdBefore, loaded: pay.gross + burden.total, net: pay.gross - line.withheld_cents }
  })
}

interface DatedWork extends Work {
  weeks: DatedWeek[]
}

function workOf({ kind }: WorkerView, line: PayRunLineRow, run: PayRun): DatedWork {
  // By law, contractors get no overtime premium. If hours are entered as overtime, that was agreed on.
  const usual = kind === 'contractor' ? 0 : null
  const weeks = datedWeeks(line, run).map((week) => ({ ...week, overtime: week.overtime ?? usual }))
  return { weeks, units: line.units_milli, bonus: line.bonus_cents }
}
