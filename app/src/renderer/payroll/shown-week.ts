/** Whose week the Time screen shows. It stays while the person goes elsewhere and comes back. */
import { weekOf } from './labels'

export const shownWeek = {
  workerId: null as number | null,
  /** Its Monday. */
  week: weekOf(),
}

/** Leads to the week in which somebody's hours stand. */
export function showWeekOf(workerId: number, date: string): void {
  Object.assign(shownWeek, { workerId, week: weekOf(date) })
}
