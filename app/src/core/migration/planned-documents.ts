/** Plans the open invoices and bills of an imported company, each with only what is still unpaid. */
import { sumOf, taxInside } from '../ledger/money'
import type { Role } from './account-types'
import { normalName } from './exported/exports'
import { type QbName, USUAL_TERMS_DAYS } from './exported/names-report'
import type { LeftOut, OpenItem, OpenItemsRead } from './exported/open-items-report'

/** An open document, with the sales tax that is inside its amount. */
export interface OpenDocument extends OpenItem {
  tax: number
  /** What is left over where no price with its tax comes to exactly the amount. It is untaxed. */
  odd: number
}

/** The rate of that tax, and the documents that had none, by their lines in the report. */
export interface TaxGiven {
  rateBp: number
  untaxedLines: readonly number[]
}

/** The open invoices or unpaid bills, compared with the trial balance. */
export interface Owed {
  documents: OpenDocument[]
  /** What customers or vendors have left of credits. */
  credits: OpenItem[]
  total: number
  /** The documents dated up to the cutover. The report may have been made later, and contain newer ones. */
  openingCount: number
  openingTotal: number
  openingTax: number
  openingCredits: number
  /** The balance in the trial balance, and how much more that is than the opening documents less the credits. */
  balance: number
  difference: number
  /** Phrases on what was corrected. */
  mended: string[]
  /** Null if there was no file. */
  leftOut: LeftOut | null
}

export function planOwed(
  role: Role,
  read: OpenItemsRead | null,
  { cutover, balance, taxed }: { cutover: string; balance: number; taxed?: TaxGiven | undefined },
): Owed {
  const document = role === 'ar' ? 'The invoice for' : 'The bill from'
  const mended: string[] = []
  const untaxed = new Set(taxed?.untaxedLines)
  const documents = apart(read?.items ?? [], role).map((item) => {
    const { name, line, dueDate } = item
    const date = item.date || cutover
    const taxRateBp = taxed && !untaxed.has(line) ? taxed.rateBp : 0
    const dated = { ...item, date, ...taxInside(item.amount, taxRateBp) }
    if (!dueDate || dueDate >= date) return dated
    mended.push(
      `${document} ${name} on line ${line} was dated ${date} but due ${dueDate}; it has been made due on receipt`,
    )
    return { ...dated, dueDate: date }
  })
  const credits = apart(read?.credits ?? [], role).map((credit) => ({ ...credit, date: credit.date || cutover }))
  const isOpening = ({ date }: OpenItem) => !cutover || date <= cutover
  const opening = documents.filter(isOpening)
  const openingTotal = sumOf(opening, ({ amount }) => amount)
  const openingCredits = sumOf(credits.filter(isOpening), ({ amount }) => amount)
  return {
    documents,
    credits,
    total: sumOf(documents, ({ amount }) => amount),
    openingCount: opening.length,
    openingTotal,
    openingTax: sumOf(opening, ({ tax }) => tax),
    openingCredits,
    balance,
    difference: balance - openingTotal + openingCredits,
    mended,
    leftOut: read?.leftOut ?? null,
  }
}

/**
 * Makes the numbers of bills unique for each vendor, as this program requires: a second "417" becomes "417 (2)".
 * Invoices get new numbers anyway.
 */
function apart(items: OpenItem[], role: Role): OpenItem[] {
  if (role === 'ar') return items
  const taken = new Set<string>()
  // Counting from 2 each time would take hours for a file that repeats one number.
  const counts = new Map<string, number>()
  const keyOf = (name: string, number: string) => `${normalName(name)}\0${normalName(number)}`
  return items.map((item) => {
    const whole = keyOf(item.name, item.number)
    let { number } = item
    let count = counts.get(whole) ?? 1
    while (number && taken.has(keyOf(item.name, number))) number = `${item.number} (${++count})`
    counts.set(whole, count)
    taken.add(keyOf(item.name, number))
    return { ...item, number }
  })
}

/** Adds the names that are only on open documents or credits, and on no list. */
export function withOwners(names: QbName[], { documents, credits }: Owed): QbName[] {
  const known = new Map(names.map((name) => [normalName(name.name), name]))
  for (const { name, line } of [...documents, ...credits]) {
    if (known.has(normalName(name))) continue
    known.set(normalName(name), {
      name,
      email: '',
      phone: '',
      address: '',
      termsDays: USUAL_TERMS_DAYS,
      line,
      invented: true,
    })
  }
  return [...known.values()]
}
