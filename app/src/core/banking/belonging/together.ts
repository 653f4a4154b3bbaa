/** Finds several things of one party that the bank shows as one sum, such as two invoices that were paid together. */
import { groupedBy } from '../../grouping'
import { sumOf } from '../../ledger/money'
import { partOf } from '../matching/adding-up'
import { type Counterpart, isLeft, signsOf } from '../matching/counterparts'
import { isNumbered, MAY_BE, oddsOf } from '../matching/judge'
import type { Movement } from '../matching/movements'
import { UNREAD } from '../matching/texts'
import { asOne } from './naming'

/** The sums of a row: for each party, the things of theirs that come to just its amount. */
export type Sums = (row: Movement, ofAll: boolean) => Counterpart[]

/**
 * Makes the function that finds them. `keyOf` tells what may belong together. Everybody's things are only gone through
 * for a single row, with `ofAll`.
 */
export function sumsAmong(things: Counterpart[], keyOf: (thing: Counterpart) => string): Sums {
  const groups = [...groupedBy(things, keyOf).values()].filter(({ length }) => length > 1)
  const ofParty = groupedBy(groups, ([{ party }]) => party)
  const ofTotal = groupedBy(groups, (own) => sumOf(own, ({ amount }) => amount))
  const numbered = groups.flatMap((own) =>
    own.flatMap((thing) => signsOf(thing).numbers.map((parts) => ({ part: parts.at(-1), own }))),
  )
  const ofNumber = groupedBy(numbered, ({ part }) => part)
  function groupsFor({ amount, text = UNREAD }: Movement, ofAll: boolean): Counterpart[][] {
    const { parties, said } = text
    if (ofAll && !parties.length) return groups
    const named = parties.flatMap((party) => ofParty.get(party) ?? [])
    const byNumber = [...said].flatMap((part) => ofNumber.get(part)?.map(({ own }) => own) ?? [])
    return [...new Set([...named, ...byNumber, ...(ofTotal.get(amount) ?? [])])]
  }
  return (row, ofAll) =>
    groupsFor(row, ofAll).flatMap((own) => {
      const able = own.filter(
        (thing) => thing.amount > 0 === row.amount > 0 && isLeft(thing) && oddsOf(thing, row) >= MAY_BE,
      )
      if (able.length < 2) return []
      const sumIn = (among: Counterpart[]) => partOf(among, Math.abs(row.amount), ({ amount }) => Math.abs(amount))
      const sum = sumIn(able.filter((thing) => isNumbered(thing, row))) ?? sumIn(able)
      return sum ? [asOne(sum)] : []
    })
}
