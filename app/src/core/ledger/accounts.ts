/** The chart of accounts. */
import { nameFrom, oneOf, textOf } from '../input'
import { type Books, insert, quoted, row, rows, value } from './books'
import { columnsNaming } from './storage/schema'

export const ACCOUNT_TYPES = ['asset', 'liability', 'equity', 'revenue', 'expense'] as const
export type AccountType = (typeof ACCOUNT_TYPES)[number]

export type Side = 'debit' | 'credit'

/** The side that increases an account. Balances inside the engine are debits less credits, whatever the type. */
export const NORMAL_SIDE: Record<AccountType, Side> = {
  asset: 'debit',
  expense: 'debit',
  liability: 'credit',
  equity: 'credit',
  revenue: 'credit',
}

/** Turns a balance, which is debits less credits, into an amount that is positive on the given side. */
export const onSide = (side: Side, balance: number): number => (side === 'debit' ? balance : 0 - balance)

/** Whether an account is for revenue or expenses, which together make up a year's profit. */
export const isIncome = ({ type }: { type: AccountType | null }): boolean => type === 'revenue' || type === 'expense'

/** The sections of the cash flow statement, in order: trading, things that are owned for years, loans and owners. */
export const SECTIONS = ['operating', 'investing', 'financing'] as const
export type CashFlowSection = (typeof SECTIONS)[number]

export const cashFlowFrom = (section: unknown): CashFlowSection | '' =>
  oneOf(textOf(section), [...SECTIONS, ''], `No section of the cash flow is called ${section}.`)

export interface AccountRow {
  id: number
  /** The account number that people use, such as "1000". It may hold letters. */
  code: string
  name: string
  type: AccountType
  /** 1 when the account is money itself, such as a bank account. */
  cash_like: 0 | 1
  /** Its section of the cash flow statement, if that was chosen or came with the account; else ''. */
  cash_flow: CashFlowSection | ''
  parent_id: number | null
  archived_at: string | null
  created_at: string
}

export interface NewAccount {
  code: string
  name: string
  type: AccountType
  parentId?: number | null
  cashLike?: boolean
  cashFlow?: CashFlowSection | '' | null
}

export function createAccount(db: Books, { parentId, cashLike = false, cashFlow, ...account }: NewAccount): number {
  const type = oneOf(textOf(account.type), ACCOUNT_TYPES, `Unknown account type: ${account.type}`)
  const code = nameFrom(account.code, 'An account needs a number')
  const name = nameFrom(account.name, 'An account needs a name')
  checkFitsUnder(db, parentId, type)
  return insert(db, 'accounts', {
    code,
    name,
    type,
    cash_like: cashLike === true ? 1 : 0,
    cash_flow: cashFlowFrom(cashFlow ?? ''),
    parent_id: parentId ?? null,
  })
}

/** A sub-account has the type of its parent, so that the parent's sum adds like with like. */
export function checkFitsUnder(db: Books, parentId: number | null | undefined, type: AccountType): void {
  if (parentId == null) return
  const parent = accountById(db, parentId)
  if (!parent) throw new Error(`No parent account ${parentId}`)
  if (parent.type !== type) throw new Error(`A ${type} account cannot sit under a ${parent.type} account`)
}

/** Refuses an archived account. `refusal` names it. The window offers to use it again, and to go on. */
export class ArchivedAccount extends Error {
  readonly accountId: number
  constructor({ id }: AccountRow, refusal: string) {
    super(`${refusal}. Use it again, or choose another account.`)
    this.accountId = id
  }
}

/** Whether anything but the journal names the account, such as an item whose sales go there. */
export const isNamed = (db: Books, id: number): boolean =>
  columnsNaming(db, 'accounts')
    .filter(({ table }) => table !== 'journal_lines' && table !== 'usual_accounts')
    .some(
      ({ table, column }) =>
        value(db, `SELECT 1 FROM ${quoted(table)} WHERE ${quoted(column)} = ? LIMIT 1`, id) !== null,
    )

/** The chart in the order of its numbers, without the archived accounts unless they are asked for. */
export const listAccounts = (db: Books, { includeArchived = false } = {}): AccountRow[] =>
  rows(db, 'SELECT * FROM accounts WHERE archived_at IS NULL OR ? ORDER BY code', includeArchived ? 1 : 0)

/** Every account, archived ones too: what was posted to them still counts in reports. */
export const everyAccount = (db: Books): AccountRow[] => listAccounts(db, { includeArchived: true })

/** How texts name an account. */
export const codeAndName = ({ code, name }: Pick<AccountRow, 'code' | 'name'>): string => `${code} ${name}`

export const accountByCode = (db: Books, code: string | number): AccountRow | null =>
  row(db, 'SELECT * FROM accounts WHERE code = ?', String(code))

export const accountById = (db: Books, id: number): AccountRow | null =>
  row(db, 'SELECT * FROM accounts WHERE id = ?', id)

/** The account with a number. The error for a missing one names its `kind`, such as "Sales Tax Payable". */
export function existingAccount(db: Books, code: string, kind = ''): AccountRow {
  const account = accountByCode(db, code)
  if (!account) throw new Error(`No ${kind && `${kind} `}account numbered ${code}`)
  return account
}

/** The first account that exists among some numbers and, if a type is given, has that type. */
export function pickAccount(db: Books, codes: string[], what: string, type?: AccountType): AccountRow {
  const account = firstAccount(db, codes, type)
  if (!account) throw new Error(`No account for ${what}. Looked for ${codes.join(' or ')}.`)
  return account
}

/** Like `pickAccount`, but gives null where there is none. */
export function firstAccount(db: Books, codes: string[], type?: AccountType): AccountRow | null {
  for (const code of codes) {
    const account = accountByCode(db, code)
    if (account && (!type || account.type === type)) return account
  }
  return null
}
