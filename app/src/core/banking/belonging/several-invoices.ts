/** Finds the invoices that a customer has paid in one sum. */
import { type Group, groupedBy } from '../../grouping'
import { sumOf } from '../../ledger/money'
import type { Counterpart } from '../matching/counterparts'
import { words } from '../matching/merchant-words'
import type { Movement } from '../matching/movements'

/** All that a customer owes, where that is several invoices. */
interface Owing {
  invoices: Group<Counterpart>
  total: number
  /** The words of the customer's name. */
  name: string[]
}

/**
 * Gives each movement all that its customer owes, if that is several invoices of together just this amount. Banks
 * shorten names, so one word of the name is then enough, unless it stands in the names of others who owe as much.
 */
export function severalInvoices<Told extends Movement>(
  movements: Told[],
  owed: Counterpart[],
): Map<Told, Counterpart[]> {
  const open = groupedBy(
    owed.filter(({ kind, purse }) => kind === 'invoice' && purse.left > 0),
    ({ party }) => party,
  )
  const several = groupedBy([...open.values()].filter(({ length }) => length > 1).map(asOwing), ({ total }) => total)
  const payers = movements.flatMap((movement) => payerOf(movement, several.get(movement.amount) ?? []) ?? [])
  const found = new Map<Told, Counterpart[]>()
  // Whoever is named best has paid, and not somebody whose row only came earlier.
  for (const { movement, invoices } of payers.sort((one, other) => other.shared - one.shared)) {
    if (invoices.some(({ purse }) => purse.left === 0)) continue
    found.set(movement, invoices)
    for (const { purse } of invoices) purse.left = 0
  }
  return found
}

const asOwing = (invoices: Group<Counterpart>): Owing => ({
  invoices,
  total: sumOf(invoices, ({ purse }) => purse.left),
  name: [...new Set(words(invoices[0].party))],
})

/** The one customer whom the bank's text names best; null when it names nobody, or several equally well. */
function payerOf<Told extends Movement>(movement: Told, owing: Owing[]) {
  const said = new Set(words(`${movement.description} ${movement.reference}`))
  const named = owing
    .map(({ invoices, name }) => ({ movement, invoices, shared: name.filter((word) => said.has(word)).length }))
    .filter(({ invoices, shared }) => shared > 0 && invoices.every((invoice) => invoice.fits(movement)))
  const most = Math.max(...named.map(({ shared }) => shared))
  const [payer, another] = named.filter(({ shared }) => shared === most)
  return payer && !another ? payer : null
}
