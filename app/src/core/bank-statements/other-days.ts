/**
 * Reads the days that a table tells besides the chosen one, such as that of the purchase or the value. Another export
 * may have been read by one of them.
 */
import type { DateOrder } from '../table-files/dates'
import type { TableRow } from '../table-files/delimited-text'
import { dateReader, holdsDate } from './dates'
import { dateOrderIn } from './files'

/** The day of each column that holds dates, by its heading. */
export type DaysByHeading = Record<string, string>

/** Makes a reader for the other days of a row. */
export function otherDaysIn(
  rows: TableRow[],
  columns: string[],
  chosen: { date: number | null; dateOrder: DateOrder },
): (cells: string[]) => DaysByHeading {
  const first = rows.slice(0, 10)
  const dated = columns.flatMap((heading, place) => {
    if (place === chosen.date || !first.some(({ cells }) => holdsDate(cells[place] ?? ''))) return []
    const { order, likely } = dateOrderIn({ columns, rows }, place)
    return { heading, place, dayIn: dateReader(order ?? likely ?? chosen.dateOrder) }
  })
  return (cells) =>
    Object.fromEntries(
      dated.flatMap(({ heading, place, dayIn }) => {
        const day = dayIn(cells[place] ?? '')
        return day ? [[heading, day]] : []
      }),
    )
}
