/**
 * Finds the accounts that the program itself posts to, such as the one for sales tax. A chart that came from another
 * program may lack them, or have them under any number.
 */
import { oneOf } from '../input'
import {
  type AccountRow,
  type AccountType,
  accountByCode,
  accountById,
  createAccount,
  existingAccount,
  firstAccount,
  listAccounts,
  type NewAccount,
  pickAccount,
} from './accounts'
import { type Books, change, getMeta, row, setMeta, transact, value } from './books'
import { type Duty, MADE_LATER, type Purpose, USUAL, usualAccount } from './seed-coa'

const CODES_MAX = 100

/**
 * The number of the company's account for a purpose, to post to. Makes the account where there is none yet, so only
 * what writes may call it.
 */
export const codeFor = (db: Books, purpose: Purpose): string => codeIfAny(db, purpose) || makeUsual(db, purpose).code

/** Like `codeFor`, but makes no account: '' where there is none yet. */
export const codeIfAny = (db: Books, purpose: Purpose): string => numbersFor(db, purpose)[0] ?? ''

/** An account as a reading shows it. Its id is null as long as it has not been made. */
export type ExpectedAccount = Pick<AccountRow, 'code' | 'name'> & { id: number | null }

/**
 * The account that `codeFor` will give for a purpose that has none yet: one that a person has added under the usual
 * name, or else the number and name of the one that will be made.
 */
export function expectedFor(db: Books, purpose: Purpose): ExpectedAccount {
  const usual = usualAccount(purpose)
  return accountNamed(db, usual) ?? expected(db, usual)
}

const expected = (db: Books, { code, name }: Pick<NewAccount, 'code' | 'name'>): ExpectedAccount => ({
  id: null,
  code: freeCode(db, code, name),
  name,
})

/**
 * Whether any purpose has another account than in the usual chart, because the company did not begin with that or has
 * changed it.
 */
export const hasOwnChart = (db: Books): boolean =>
  value(
    db,
    `SELECT 1 FROM usual_accounts u LEFT JOIN accounts a ON a.id = u.account_id
     WHERE a.code IS NOT u.code LIMIT 1`,
  ) !== null

/** A search for an account by its purpose. */
export interface Sought {
  purpose: Purpose
  /** What the account is called in an error message. */
  what: string
  type?: AccountType
  /** The number of an account that is preferred, if it exists. */
  named?: string | null
}

/**
 * The account that is named, if it exists and has the type asked for. Otherwise the company's own for the purpose,
 * which is made if need be.
 */
export function pickFor(db: Books, sought: Sought): AccountRow {
  const found = findFor(db, sought)
  if (found) return found
  codeFor(db, sought.purpose)
  return pickAccount(db, numbersOf(db, sought), sought.what, sought.type)
}

/** Like `pickFor`, but makes no account: null where there is none. */
export const findFor = (db: Books, sought: Sought): AccountRow | null =>
  firstAccount(db, numbersOf(db, sought), sought.type)

const numbersOf = (db: Books, { named, purpose }: Sought): string[] => [
  ...(named == null ? [] : [named]),
  ...numbersFor(db, purpose),
]

/** The second choice in the usual chart, for companies that lack the first. */
const SECOND: Partial<Record<Purpose, string>> = {
  subcontractors: '6800',
  badDebts: '6500',
  wages: '6800',
  payrollTaxes: '6800',
}

/**
 * The account numbers that may serve a purpose, the best first. Where the company has set none, those of the usual
 * chart.
 */
function numbersFor(db: Books, purpose: Purpose): string[] {
  const line = row<{ code: string | null }>(
    db,
    'SELECT a.code FROM usual_accounts u LEFT JOIN accounts a ON a.id = u.account_id WHERE u.code = ?',
    USUAL[purpose],
  )
  return (line ? [line.code] : [USUAL[purpose], SECOND[purpose]]).filter((code) => code != null)
}

/** The account number for each purpose; null where there is none yet. */
export type Duties = Record<Purpose, string | null>

/** Sets the accounts for some purposes. */
export function setDuties(db: Books, duties: Partial<Duties>): void {
  for (const [key, code] of Object.entries(duties)) {
    const purpose = oneOf(key, keysOf(USUAL), `No account does ${key}.`)
    setAccountFor(db, purpose, code ? existingAccount(db, code) : null)
  }
}

/** Sets the account for one purpose. With null, one is made when it is next needed. */
export function setAccountFor(db: Books, purpose: Purpose, account: AccountRow | null): void {
  if (account) checkAble(account, purpose)
  change(
    db,
    `INSERT INTO usual_accounts (code, account_id) VALUES (?, ?)
     ON CONFLICT (code) DO UPDATE SET account_id = excluded.account_id`,
    USUAL[purpose],
    account?.id ?? null,
  )
}

/** Refuses an account whose type does not fit a purpose. */
export function checkAble({ code, name, type }: AccountRow, purpose: Purpose): void {
  const usual = usualAccount(purpose)
  if (type === usual.type) return
  throw new Error(`${code} ${name} is ${type}, so it cannot do the work of ${usual.name}, which is ${usual.type}.`)
}

/** Sets the account of the usual chart for a purpose: an existing one of that name and type, or else a new one. */
const makeUsual = (db: Books, purpose: Purpose): AccountRow =>
  transact(db, () => {
    const usual = usualAccount(purpose)
    const account = accountNamed(db, usual) ?? makeAccount(db, usual)
    setAccountFor(db, purpose, account)
    return account
  })

/** The settings that remember the numbers of the accounts which are made later. */
const SETTINGS: Record<keyof typeof MADE_LATER, string> = {
  undeposited: 'undeposited_code',
  cardClearing: 'card_clearing_code',
}

export interface AccountAtWork extends AccountRow {
  does: Duty[]
}

/**
 * The number of the account that does something here, if there is one. An account that a person has added under the
 * usual name does it already.
 */
export const codeDoing = (db: Books, purpose: Purpose): string | undefined =>
  codeIfAny(db, purpose) || accountNamed(db, usualAccount(purpose))?.code

/** Each thing that some account does here, with the number of that account. */
const dutiesHere = (db: Books): { duty: Duty; code: string | null | undefined }[] => [
  ...keysOf(USUAL).map((duty) => ({ duty, code: codeDoing(db, duty) })),
  ...keysOf(SETTINGS).map((duty) => ({ duty, code: getMeta(db, SETTINGS[duty]) })),
]

const doneBy = (account: AccountRow, duties: ReturnType<typeof dutiesHere>): Duty[] =>
  duties.filter(({ code }) => code === account.code).map(({ duty }) => duty)

/** The chart, with what each account does here. */
export function chartWithDuties(db: Books, asked?: { includeArchived?: boolean | null } | null): AccountAtWork[] {
  const duties = dutiesHere(db)
  const chart = listAccounts(db, { includeArchived: asked?.includeArchived === true })
  return chart.map((account) => ({ ...account, does: doneBy(account, duties) }))
}

/** What one account does here. */
export const dutiesOf = (db: Books, account: AccountRow): Duty[] => doneBy(account, dutiesHere(db))

/**
 * Whether something stays on the account that does it: open invoices and bills are posted there, and money that is on its
 * way to the bank.
 */
export const isSettled = (duty: Duty): boolean => duty === 'receivables' || duty === 'payables' || duty in MADE_LATER

const keysOf = <Key extends string>(record: Record<Key, unknown>): Key[] => Object.keys(record) as Key[]

/** An asset account that is made when it is first needed. */
export interface OwnAccount {
  name: string
  /** The account number to give it, or else the next free one. */
  code: string
  /** What it does. Its number is remembered for that; without it, the account is found by its name each time. */
  does?: keyof typeof SETTINGS
}

/** Finds such an account, or null. One that was archived, or is no longer an asset, does not count. */
export function findAccount(db: Books, { name, does }: OwnAccount): AccountRow | null {
  const known = does ? accountByCode(db, getMeta(db, SETTINGS[does]) ?? '') : null
  return known?.type === 'asset' && !known.archived_at ? known : accountNamed(db, { name, type: 'asset' })
}

/** Like `findAccount`, but where there is none, gives the number and name that it would get. */
export const expectedAccount = (db: Books, own: OwnAccount): ExpectedAccount =>
  findAccount(db, own) ?? expected(db, own)

/** Like `findAccount`, but makes the account where there is none, so only what writes may call it. */
export function ensureAccount(db: Books, own: OwnAccount): AccountRow {
  const { name, code, does } = own
  const account = findAccount(db, own) ?? makeAccount(db, { code, name, type: 'asset' })
  if (does && getMeta(db, SETTINGS[does]) !== account.code) setMeta(db, SETTINGS[does], account.code)
  return account
}

/**
 * Forgets the remembered account numbers. Call it when the chart is replaced: other accounts may have those numbers
 * now.
 */
export function forgetOwnAccounts(db: Books): void {
  for (const setting of Object.values(SETTINGS)) setMeta(db, setting, null)
}

const accountNamed = (db: Books, { name, type }: Pick<NewAccount, 'name' | 'type'>): AccountRow | null =>
  row(
    db,
    `SELECT * FROM accounts WHERE name = ? COLLATE NOCASE AND type = ? AND archived_at IS NULL
     ORDER BY id LIMIT 1`,
    name,
    type,
  )

/** Makes an account with its number, or else with the next free one. */
function makeAccount(db: Books, account: NewAccount): AccountRow {
  const code = freeCode(db, account.code, account.name)
  return accountById(db, createAccount(db, { ...account, code })) as AccountRow
}

/** A number for a new account: the one that it has in the usual chart, or else the next that no account has. */
function freeCode(db: Books, usual: string, name: string): string {
  const near = Number(usual)
  for (let code = near; code < near + CODES_MAX; code++) if (!accountByCode(db, code)) return String(code)
  throw new Error(`There is no free account number near ${near} for ${name}.`)
}
