/**
 * Finds what a worker's other lines on a pay run earn in the same workweek. Overtime is paid by the average rate of the
 * whole week, whichever line has its hours and which its bonus.
 */
import { groupedBy } from '../grouping'
import { sumOf } from '../ledger/money'
import { type Earned, earnedByWeek, type Work } from './gross-pay'
import type { WorkerView } from './workers'

interface WorkOnRun extends Work {
  worker: WorkerView
  /** What posted runs have paid for each of its weeks. */
  others: Earned[]
}

/** Adds to the work of each line what the others earn in its weeks. */
export function withOthers<Line extends WorkOnRun>(lines: Line[]): Line[] {
  const weekOf = ({ worker, weeks }: WorkOnRun, place: number) => `${worker.id} ${weeks[place]?.start}`
  const earned = groupedBy(
    lines.flatMap((line) =>
      earnedByWeek(line.worker, line).map((week, place) => ({ ...week, line, week: weekOf(line, place) })),
    ),
    ({ week }) => week,
  )
  const othersIn = (line: WorkOnRun, place: number): Earned => {
    const onRun = (earned.get(weekOf(line, place)) ?? []).filter((week) => week.line !== line)
    const others = [...onRun, line.others[place] as Earned]
    return { earned: sumOf(others, (week) => week.earned), hours: sumOf(others, (week) => week.hours) }
  }
  return lines.map((line) => ({ ...line, others: line.weeks.map((_, place) => othersIn(line, place)) }))
}
