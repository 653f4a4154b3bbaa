/** The worker and week on the Time screen. They are kept while the person looks at other screens. */
import { weekOf } from './labels'

export const shownWeek = {
  workerId: null as number | null,
  /** The Monday of the week. */
  week: weekOf(),
}

/** Selects the week with a date, so that the Time screen shows the hours logged there. */
export function showWeekOf(workerId: number, date: string): void {
  Object.assign(shownWeek, { workerId, week: weekOf(date) })
}
