/** Finds the invoices that a customer has paid in one sum. */
import { groupedBy } from '../../grouping'
import { sumOf } from '../../ledger/money'
import { type Counterpart, namesShared } from '../matching/counterparts'
import type { Movement } from '../matching/movements'

/**
 * Gives each movement all that its customer owes, if that is several invoices of together just this amount. Banks
 * shorten names, so one word of the name is then enough.
 */
export function severalInvoices<Told extends Movement>(
  movements: Told[],
  owed: Counterpart[],
): Map<Told, Counterpart[]> {
  const found = new Map<Told, Counterpart[]>()
  const open = groupedBy(
    owed.filter(({ kind, purse }) => kind === 'invoice' && purse.left > 0),
    ({ party }) => party,
  )
  const several = groupedBy(
    [...open.values()].filter(({ length }) => length > 1),
    (invoices) => sumOf(invoices, ({ purse }) => purse.left),
  )
  for (const movement of movements) {
    const invoices = several
      .get(movement.amount)
      ?.find(
        (own) =>
          own.every((each) => each.purse.left > 0 && each.fits(movement)) && namesShared(own[0].party, movement) > 0,
      )
    if (!invoices) continue
    found.set(movement, invoices)
    for (const { purse } of invoices) purse.left = 0
  }
  return found
}
