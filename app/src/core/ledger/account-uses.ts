/** Tells what would still post to an account: whoever takes it out of use should know that before. */
import { counted } from '../counted'
import { groupedBy } from '../grouping'
import { type Books, value } from './books'
import { sumOf } from './money'
import { futurePostings } from './storage/schema'

/** What would still post to an account, such as "2 drafts". */
export function usesOf(db: Books, id: number): string[] {
  const found = futurePostings(db).map(({ table, where, ...words }) => ({
    ...words,
    count: value<number>(db, `SELECT COUNT(*) FROM ${table} WHERE ${where}`, { id }) ?? 0,
  }))
  return [...groupedBy(found, ({ one }) => one).values()].flatMap((alike) => {
    const count = sumOf(alike, (each) => each.count)
    return count > 0 ? counted(count, alike[0].one, alike[0].many) : []
  })
}
