/** Finds the rows in which the bank names a customer or a vendor of the books. */
import { groupedBy } from '../../grouping'
import { type Books, rows } from '../../ledger/books'
import { words } from '../matching/merchant-words'
import type { Movement } from '../matching/movements'

/** The movements that name a customer who may have paid, or a vendor who may have been paid. */
export const namingParties = <Told extends Movement>(db: Books, movements: Told[]): Told[] => [
  ...naming(
    db,
    movements.filter(({ amount }) => amount > 0),
    'SELECT name FROM customers',
  ),
  ...naming(
    db,
    movements.filter(({ amount }) => amount < 0),
    'SELECT name FROM vendors',
  ),
]

/** Many names share a single word with a bank's text by chance, so it takes two. */
function naming<Told extends Movement>(db: Books, movements: Told[], parties: string): Told[] {
  if (!movements.length) return []
  const named = rows<{ name: string }>(db, parties).flatMap(({ name }) =>
    [...new Set(words(name))].map((word) => ({ word, name })),
  )
  const byWord = groupedBy(named, ({ word }) => word)
  return movements.filter(({ description, reference }) => {
    const said = new Set(words(`${description} ${reference}`))
    const names = [...said].flatMap((word) => byWord.get(word)?.map(({ name }) => name) ?? [])
    return new Set(names).size < names.length
  })
}
