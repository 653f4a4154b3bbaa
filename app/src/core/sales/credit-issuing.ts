/** Issuing a credit note, the one step that posts it, and voiding it, which posts the reversal. */
import { now } from '../dates'
import { pickAccount } from '../ledger/accounts'
import { type Books, transact, update } from '../ledger/books'
import { type LineRequest, postEntry, reverseEntry } from '../ledger/journal'
import { plainMoney } from '../ledger/money'
import { sumByAccount } from '../ledger/posting-lines'
import { USUAL } from '../ledger/seed-coa'
import type { OtherAccounts } from '../trade/accounts'
import { type VoidOptions, voidingOf } from '../trade/voiding'
import { type CreditMemoView, existingCredit } from './credit-notes'

/** The note then stands in receivables as credit that can be used. */
export function issueCreditMemo(db: Books, id: number, accounts: OtherAccounts = {}) {
  const note = existingCredit(db, id)
  const { number, status, kind, customer_name, reason } = note
  const { subtotal, tax, total } = note.totals
  if (status === 'issued') throw new Error(`Credit note ${number} is already issued`)
  if (status === 'void') throw new Error(`Credit note ${number} is void`)
  const lines = postingLines(db, note, accounts)

  return transact(db, () => {
    const entryId = postEntry(
      db,
      {
        date: note.memo_date,
        memo: `${kind === 'writeoff' ? 'Write-off' : 'Credit note'} ${number}, ${customer_name}: ${reason}`,
        lines,
      },
      { source: kind === 'writeoff' ? 'writeoff' : 'credit_memo' },
    )
    update(db, 'credit_memos', note.id, { status: 'issued', entry_id: entryId, issued_at: now() })
    return { entryId, subtotal, tax, total }
  })
}

function postingLines(db: Books, note: CreditMemoView, { arCode, taxCode }: OtherAccounts): LineRequest[] {
  const { number, customer_name, totals } = note
  const receivables = pickAccount(db, [arCode ?? USUAL.receivables], 'accounts receivable')
  if (totals.total <= 0) throw new Error('A credit note has to be for something')
  const takenBack = sumByAccount(
    note.lines.map((line) => ({
      accountId: line.revenue_account_id,
      classId: null,
      amountCents: line.amount_cents,
    })),
  )
  return [
    ...takenBack
      .filter(({ amountCents }) => amountCents > 0)
      .map(({ accountId, amountCents }) => ({ accountId, debit: amountCents })),
    ...(totals.tax > 0
      ? [
          {
            accountId: pickAccount(db, [taxCode ?? USUAL.salesTax], 'sales tax payable').id,
            debit: totals.tax,
            memo: 'Sales tax no longer owed',
          },
        ]
      : []),
    { accountId: receivables.id, credit: totals.total, memo: `${number} ${customer_name}` },
  ]
}

/** Takes a note out of the books, unless something of it is used. It keeps its number and its lines. */
export function voidCreditMemo(db: Books, id: number, options: VoidOptions = {}): true {
  const { id: creditId, number, status, memo_date, entry_id, totals } = existingCredit(db, id)
  if (status === 'void') throw new Error(`Credit note ${number} is already void`)
  if (totals.used > 0) {
    throw new Error(
      `${number} has ${plainMoney(totals.used)} already set against invoices or refunded. Take that off first, so the void does not leave an invoice crediting a note that no longer exists.`,
    )
  }
  const voiding = voidingOf(`credit note ${number}`, memo_date, options)

  return transact(db, () => {
    if (entry_id !== null) reverseEntry(db, entry_id, voiding)
    update(db, 'credit_memos', creditId, { status: 'void', voided_at: now() })
    return true
  })
}
