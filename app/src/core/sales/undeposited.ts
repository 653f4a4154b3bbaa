/**
 * Undeposited Funds: the account that holds money received until it is banked. Which payments wait in it follows from
 * where they were posted and from the deposits, never from a mark on the payment.
 */
import { dayFrom } from '../input'
import { type AccountRow, accountByCode, accountById, createAccount } from '../ledger/accounts'
import { type Books, getMeta, row, rows, setMeta } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { LAST_DATE } from '../ledger/ranges'
import { balanceThrough } from '../ledger/totals'

export const DEFAULT_UNDEPOSITED_CODE = '1100'
export const UNDEPOSITED_NAME = 'Undeposited Funds'
const CODES_TRIED = 100

/** Finds the holding account, or makes it: a chart brought from elsewhere may have none, or have it under any number. */
export function ensureUndeposited(db: Books): AccountRow {
  const known = accountByCode(db, getMeta(db, 'undeposited_code') ?? '')
  if (known?.type === 'asset' && !known.archived_at) return known
  const account = accountByName(db) ?? makeAccount(db)
  setMeta(db, 'undeposited_code', account.code)
  return account
}

const accountByName = (db: Books): AccountRow | null =>
  row(
    db,
    `SELECT * FROM accounts WHERE name = ? COLLATE NOCASE AND type = 'asset' AND archived_at IS NULL
     ORDER BY id LIMIT 1`,
    UNDEPOSITED_NAME,
  )

function makeAccount(db: Books): AccountRow {
  const first = Number(DEFAULT_UNDEPOSITED_CODE)
  for (let code = first; code < first + CODES_TRIED; code++) {
    if (accountByCode(db, code)) continue
    const id = createAccount(db, { code: String(code), name: UNDEPOSITED_NAME, type: 'asset' })
    return accountById(db, id) as AccountRow
  }
  throw new Error(`There is no free account number near ${first} for ${UNDEPOSITED_NAME}.`)
}

export interface HeldPayment {
  id: number
  paid_date: string
  amount_cents: number
  method: string
  reference: string
  invoice_number: string
  customer_name: string
}

export interface HeldPayments {
  account: Pick<AccountRow, 'id' | 'code' | 'name'>
  rows: HeldPayment[]
  total: number
}

/**
 * The payments that wait to be banked, or that waited at a date: a deposit made later, or voided by then, does not hold
 * them.
 */
export function listUndeposited(db: Books, { asOf }: { asOf?: string | null } = {}): HeldPayments {
  const { id, code, name } = ensureUndeposited(db)
  const held = rows<HeldPayment>(
    db,
    `SELECT p.id, p.paid_date, p.amount_cents, p.method, p.reference, i.number AS invoice_number,
       c.name AS customer_name
     FROM payments p JOIN invoices i ON i.id = p.invoice_id JOIN customers c ON c.id = i.customer_id
     WHERE p.deposit_account_id = @account AND p.paid_date <= @asOf AND NOT EXISTS (
       SELECT 1 FROM deposit_lines l JOIN deposits d ON d.id = l.deposit_id
         LEFT JOIN journal_entries v ON v.id = d.void_entry_id
       WHERE l.payment_id = p.id AND d.deposit_date <= @asOf AND (v.id IS NULL OR v.entry_date > @asOf))
     ORDER BY p.paid_date, p.id`,
    { account: id, asOf: asOf || LAST_DATE },
  )
  const total = sumOf(held, ({ amount_cents }) => amount_cents)
  return { account: { id, code, name }, rows: held, total }
}

/** Ties the payments that wait back to the account. Money that came or left by another way shows as a difference. */
export function depositCheck(db: Books, asked: { asOf: string }) {
  const asOf = dayFrom(asked.asOf, 'A check needs an as-of date')
  const { account, total: listed } = listUndeposited(db, { asOf })
  const ledger = balanceThrough(db, account.id, asOf)
  const { code, name } = account
  return { asOf, account: { code, name }, ledger, listed, difference: ledger - listed, agrees: ledger === listed }
}
