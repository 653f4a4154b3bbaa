/** What happens when a record is opened that somebody has deleted meanwhile. */

/** Said when such a record is opened. A sheet that already shows it closes. */
export class Gone extends Error {}

/** The record that was loaded. Refused when there is none. `what` is what people call it, such as "estimate". */
export function existing<Found>(record: Found | false | null | undefined, what: string): Found {
  if (!record) throw new Gone(`That ${what} is gone.`)
  return record
}
