/** Finds the invoices of which customers have paid a part, and the bills of which the business has. */
import type { Counterpart, Movement } from './counterparts'
import { partsSaid, words } from './merchant-words'

/** The shortest number that is looked for: fewer characters may stand for anything in a bank's text. */
const NUMBER_MIN = 4

/**
 * Gives each movement a document of which as much or more is owed, if the bank names its number or else its customer or
 * vendor: the first of several. Every part comes off what is left for the others.
 */
export function partPayments<Told extends Movement>(
  movements: Told[],
  documents: Counterpart[],
): Map<Told, Counterpart> {
  const found = new Map<Told, Counterpart>()
  // Taken apart only once, since there may be many of both.
  const numbers = documents.map(({ number }) => (number && number.length >= NUMBER_MIN ? partsSaid(number) : []))
  const names = documents.map(({ party }) => words(party))
  for (const movement of movements) {
    const amount = Math.abs(movement.amount)
    const said = new Set(partsSaid(`${movement.description} ${movement.reference}`))
    const isSaid = (parts: string[] = []) => parts.length > 0 && parts.every((part) => said.has(part))
    const able = (known: string[][]) =>
      documents.find((document, at) => document.purse.left >= amount && isSaid(known[at]) && document.fits(movement))
    const document = able(numbers) ?? able(names)
    if (!document) continue
    document.purse.left -= amount
    found.set(movement, document)
  }
  return found
}
