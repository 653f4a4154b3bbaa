/** Changing what an account is for: what it does for the program, whether it is money, and its type. */
import { idFrom, listFrom, oneOf } from '../input'
import { ACCOUNT_TYPES, type AccountRow, type AccountType, accountById } from './accounts'
import { type Books, transact, update, value } from './books'
import { codeIfAny, setAccountFor } from './own-accounts'
import { columnsNaming } from './schema'
import { type Purpose, USUAL, usualAccount } from './seed-coa'

/** How the memos of the entries begin that a company came over with from another program. */
export const OPENING_MEMO = 'Opening balances brought in from QuickBooks'

export interface AccountChange {
  id: number
  /** Only as long as nothing but those entries has used it. */
  type?: AccountType | null
  cashLike?: boolean | null
  /** All that it does for the program from now on. What it did, and does no more, no account does until one is needed. */
  does?: Purpose[] | null
}

/** What an account is for, as `changeAccount` would be given it. */
export function accountAsGiven(db: Books, id: number): Omit<AccountChange, 'id'> {
  const account = accountById(db, id)
  return account ? { type: account.type, cashLike: account.cash_like === 1, does: workOf(db, account) } : {}
}

/** In the order of their names, so that two lists of them compare. */
const workOf = (db: Books, { code }: AccountRow): Purpose[] =>
  (Object.keys(USUAL) as Purpose[]).filter((purpose) => codeIfAny(db, purpose) === code).sort()

/** What is posted to these for good: the invoices and bills that are open would not follow to another account. */
const SETTLED: Purpose[] = ['receivables', 'payables']

/** Changes what is named, all or none, and gives the account as it then stands. */
export const changeAccount = (db: Books, change: AccountChange): AccountRow =>
  transact(db, () => {
    const id = idFrom(change.id, 'Say which account')
    const account = accountById(db, id)
    if (!account) throw new Error(`No account ${id}`)
    const type = oneOf(change.type ?? account.type, ACCOUNT_TYPES, `Unknown account type: ${change.type}`)
    if (type !== account.type) checkUnused(db, account)
    const cash_like = (change.cashLike ?? account.cash_like) ? 1 : 0
    update(db, 'accounts', id, { type, cash_like })
    const changed = { ...account, type, cash_like } satisfies AccountRow
    setWork(db, changed, change.does)
    return changed
  })

function setWork(db: Books, account: AccountRow, does?: Purpose[] | null): void {
  const purposes = Object.keys(USUAL) as Purpose[]
  const done = workOf(db, account)
  const asked = does == null ? done : listFrom(does, 'Say what the account does', 0)
  const due = asked.map((purpose) => oneOf(purpose, purposes, `No account does ${purpose}.`))
  const moved = SETTLED.find((purpose) => done.includes(purpose) !== due.includes(purpose))
  if (moved) throw new Error(`${usualAccount(moved).name} stays on the account that invoices and bills are posted to.`)
  for (const purpose of done) if (!due.includes(purpose)) setAccountFor(db, purpose, null)
  for (const purpose of due) setAccountFor(db, purpose, account)
}

/** Refuses an account that anything but the import has used. */
function checkUnused(db: Books, { id, code, name }: AccountRow): void {
  const posted = value(
    db,
    `SELECT 1 FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id
     WHERE account_id = ? AND NOT (source = 'import' AND e.memo LIKE ? || '%') LIMIT 1`,
    ...[id, OPENING_MEMO],
  )
  if (posted === null && !isPointedAt(db, id)) return
  throw new Error(`${code} ${name} has been used, so its type stays. Make another account, and use that from now on.`)
}

/** Whether a row of any room names an account, such as an item that earns into it. */
const isPointedAt = (db: Books, id: number): boolean =>
  columnsNaming(db, 'accounts')
    .filter(({ table }) => table !== 'journal_lines' && table !== 'usual_accounts')
    .some(({ table, column }) => value(db, `SELECT 1 FROM ${table} WHERE ${column} = ? LIMIT 1`, id) !== null)
