/** Reads QuickBooks' chart of accounts. */
import { readTable } from '../../table-files/headings'
import { mapAccountType, type PostedKind } from '../account-types'
import type { LineProblem } from '../problems'
import { type AccountLabel, splitAccountLabel } from './account-labels'
import { columnUnder, isTotal, listed, NO_HEADINGS } from './report-columns'

/** An account with its number and name in QuickBooks, and what it becomes here. */
export interface QbAccount extends AccountLabel, PostedKind {
  /** Its type as QuickBooks writes it; empty where it was guessed. */
  qbType: string
  line: number
}

export interface AccountsRead {
  accounts: QbAccount[]
  problems: LineProblem[]
}

/** What the column of account numbers may be called. */
export const NUMBER = ['account number', 'account no', 'number', 'num', 'acct num', 'accnt', 'code']

export function parseAccountsCsv(text: string): AccountsRead {
  const table = readTable(text)
  if (!table) return { accounts: [], problems: [NO_HEADINGS] }
  const { columns, headerLine, rows } = table
  const name = columnUnder(columns, ['account', 'account name', 'name', 'full name'])
  const type = columnUnder(columns, ['type', 'account type', 'detail type'])
  const number = columnUnder(columns, NUMBER)
  if (!name || !type) {
    const what = `this file needs a name column and a type column; it has ${listed(columns, 'nothing readable')}`
    return { accounts: [], problems: [{ line: headerLine, what }] }
  }
  const read: AccountsRead = { accounts: [], problems: [] }
  for (const { line, cells } of rows) {
    const label = name(cells)
    if (!label || isTotal(cells[0])) continue
    const account = splitAccountLabel(label)
    addAccount(read, { ...account, code: number?.(cells) || account.code }, { type: type(cells), label, line })
  }
  return read
}

/** Adds an account. An unknown type becomes a problem instead, and an account that is never posted to is left out. */
export function addAccount(
  { accounts, problems }: AccountsRead,
  account: AccountLabel,
  { type, label, line }: Record<'type' | 'label', string> & { line: number },
): void {
  const kind = mapAccountType(type)
  if (!kind) {
    problems.push({ line, what: `account "${label}" has a type this importer does not know: ${type || '(blank)'}` })
  } else if (kind.type) accounts.push({ ...account, ...kind, type: kind.type, qbType: type, line })
}
