/** Whether anybody has worked in the books yet: a company comes over only into books that hold nothing of its owner's. */
import { type Books, value } from '../ledger/books'
import { columnsNaming } from '../ledger/schema'

/** Every new company has a chart of accounts, so that is no use of its books. */
const USES = {
  'journal entries': 'journal_entries',
  customers: 'customers',
  vendors: 'vendors',
  items: 'items',
  invoices: 'invoices',
  bills: 'bills',
  estimates: 'estimates',
  documents: 'documents',
  'imported bank rows': 'bank_rows',
  // Their lines name accounts too.
  'recurring entries': 'recurring',
}

/** What there is, as phrases: "12 customers". */
export const whatIsAlreadyHere = (db: Books): string[] =>
  [...Object.entries(USES), ...othersOnAccounts(db)].flatMap(([label, table]) => {
    const count = value<number>(db, `SELECT COUNT(*) FROM ${table}`)
    return count ? [`${count} ${label}`] : []
  })

/** Whatever else names an account, such as a worker or an asset: the chart cannot be replaced beneath it. */
function othersOnAccounts(db: Books): [label: string, table: string][] {
  const known = [...Object.values(USES), 'accounts', 'journal_lines', 'usual_accounts']
  const tables = new Set(columnsNaming(db, 'accounts').map(({ table }) => table))
  return [...tables].filter((table) => !known.includes(table)).map((table) => [table.replaceAll('_', ' '), table])
}

export function canImport(db: Books): { canImport: boolean; used: string[]; reason: string } {
  const used = whatIsAlreadyHere(db)
  const reason = used.length > 0 ? `These books have already been used: ${used.join(', ')}.` : ''
  return { canImport: used.length === 0, used, reason }
}
