/** Finds the invoices of which customers have paid a part. */
import type { Counterpart, Movement } from './counterparts'
import { partsSaid, words } from './merchant-words'

/** The shortest number that is looked for: fewer characters may stand for anything in a bank's text. */
const NUMBER_MIN = 4

/**
 * Gives each movement an invoice that owes as much or more, if the bank names its number or else its customer: the
 * first of several. Every part comes off what is left for the others.
 */
export function partPayments<Told extends Movement>(received: Told[], invoices: Counterpart[]): Map<Told, Counterpart> {
  const found = new Map<Told, Counterpart>()
  // Taken apart only once, since there may be many of both.
  const numbers = invoices.map(({ number }) => (number && number.length >= NUMBER_MIN ? partsSaid(number) : []))
  const names = invoices.map(({ party }) => words(party))
  for (const movement of received) {
    const said = new Set(partsSaid(`${movement.description} ${movement.reference}`))
    const isSaid = (parts: string[] = []) => parts.length > 0 && parts.every((part) => said.has(part))
    const able = (known: string[][]) =>
      invoices.find(
        (invoice, at) => invoice.purse.left >= movement.amount && isSaid(known[at]) && invoice.fits(movement),
      )
    const invoice = able(numbers) ?? able(names)
    if (!invoice) continue
    invoice.purse.left -= movement.amount
    found.set(movement, invoice)
  }
  return found
}
