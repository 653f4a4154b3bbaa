/** Combines what all the files exported from QuickBooks contain. */

import type { ImportProblem, LineProblem } from '../problems'
import { parseAccountsCsv, type QbAccount } from './accounts-report'
import type { ExportText, ExportTexts } from './exported-files'
import { parseIif, type QbItem, type QbPosting } from './list-export'
import { parseNamesCsv, type QbName } from './names-report'
import { type OpenItemsRead, parseOpenItemsCsv } from './open-items-report'
import { parseTrialBalanceCsv, type TrialBalanceLine } from './trial-balance-report'

export interface Exports {
  accounts: QbAccount[]
  customers: QbName[]
  vendors: QbName[]
  items: QbItem[]
  classes: string[]
  postings: QbPosting[]
  trialBalance: TrialBalanceLine[]
  /** The day of the trial balance; null where it names none. */
  asAt: string | null
  /** Null without such a file. */
  openInvoices: OpenItemsRead | null
  openBills: OpenItemsRead | null
  problems: ImportProblem[]
}

export function readExports(texts: ExportTexts, { withCredits = false } = {}): Exports {
  const problems: ImportProblem[][] = []
  function read<Read extends { problems: LineProblem[] }>(
    file: ExportText | undefined,
    reader: (text: string) => Read,
  ) {
    if (!file) return null
    const found = reader(file.text)
    problems.push(found.problems.map((problem) => ({ file: file.name, ...problem })))
    return found
  }
  const iif = read(texts.iif, parseIif)
  const accounts = read(texts.accounts, parseAccountsCsv)
  const customers = read(texts.customers, (text) => parseNamesCsv(text, 'customer'))
  const vendors = read(texts.vendors, (text) => parseNamesCsv(text, 'vendor'))
  const trialBalance = read(texts.trialBalance, parseTrialBalanceCsv)
  const openInvoices = read(texts.openInvoices, (text) => parseOpenItemsCsv(text, 'invoice', { withCredits }))
  const openBills = read(texts.openBills, (text) => parseOpenItemsCsv(text, 'bill', { withCredits }))
  return {
    accounts: [...(iif?.accounts ?? []), ...(accounts?.accounts ?? [])],
    customers: mergeNames([...(iif?.customers ?? []), ...(customers?.names ?? [])]),
    vendors: mergeNames([...(iif?.vendors ?? []), ...(vendors?.names ?? [])]),
    items: iif?.items ?? [],
    classes: iif?.classes ?? [],
    postings: iif?.postings ?? [],
    trialBalance: trialBalance?.rows ?? [],
    asAt: trialBalance?.asAt ?? null,
    openInvoices,
    openBills,
    problems: problems.flat(),
  }
}

/**
 * The form in which names from different files are compared. Punctuation counts: names that differ in it are different.
 */
export const normalName = (name: string): string => name.toLowerCase().replace(/\s+/g, ' ').trim()

/** Merges names that are in several files. Each later file fills in what the earlier ones lack. */
function mergeNames(names: QbName[]): QbName[] {
  const merged = new Map<string, QbName>()
  for (const name of names) {
    const known = merged.get(normalName(name.name))
    if (!known) merged.set(normalName(name.name), { ...name })
    else for (const field of ['email', 'phone', 'address'] as const) known[field] ||= name[field]
  }
  return [...merged.values()]
}
