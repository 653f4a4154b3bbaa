/** What a person decides about a row of a statement: it becomes an entry, or it is set aside with a reason. */
import { linkDocument } from '../documents/links'
import { textFrom } from '../input'
import { type AccountRow, accountByCode, accountById } from '../ledger/accounts'
import { type Books, rows, transact, update } from '../ledger/books'
import { postEntry, reversalOf } from '../ledger/journal'
import { feeReference } from './feeds'
import { type BankRow, existingBankRow } from './review-queue'
import { suggestForAlike } from './suggestions'

export interface Coding {
  rowId: number
  /** The other side, by its number or by its id. */
  categoryCode?: string | null
  categoryAccountId?: number | null
  /** What the bank said when nobody words it otherwise. */
  memo?: string | null
}

export interface PostedRow {
  entryId: number
  rowId: number
  receiptDocumentId: number | null
}

/** Posts a row as an entry of its own. A receipt that was put on it then belongs to the entry. */
export function postBankRow(db: Books, { rowId, memo, ...coding }: Coding): PostedRow {
  const row = existingBankRow(db, rowId)
  if (row.status === 'posted') throw new Error('That row has already been posted.')
  if (row.status === 'ignored') throw new Error('That row was set aside. Put it back before posting it.')
  const other = categoryOf(db, coding)
  if (!other) throw new Error('Choose an account for the other side of this transaction.')
  if (other.id === row.account_id) throw new Error('A transaction cannot have the same account on both sides.')

  const amount = Math.abs(row.amount_cents)
  const isGain = row.amount_cents > 0
  const lines = [
    { accountId: row.account_id, [isGain ? 'debit' : 'credit']: amount, memo: row.reference },
    { accountId: other.id, [isGain ? 'credit' : 'debit']: amount },
  ]
  return transact(db, () => {
    const entryId = postEntry(db, { date: row.txn_date, memo: memo ?? row.description, lines }, { source: 'import' })
    update(db, 'bank_rows', row.id, { status: 'posted', entry_id: entryId })
    const receiptDocumentId = row.receipt_document_id
    if (receiptDocumentId) linkDocument(db, receiptDocumentId, { targetType: 'entry', targetId: entryId })
    suggestForAlike(db, row)
    return { entryId, rowId: row.id, receiptDocumentId }
  })
}

function categoryOf(db: Books, { categoryCode, categoryAccountId }: Omit<Coding, 'rowId'>): AccountRow | null {
  if (categoryCode != null) return accountByCode(db, categoryCode)
  return categoryAccountId == null ? null : accountById(db, categoryAccountId)
}

/** Setting a row aside once more gives it another reason. */
export function ignoreBankRow(db: Books, { rowId, reason }: { rowId: number; reason: string }): true {
  const row = existingBankRow(db, rowId)
  if (row.status === 'posted') throw new Error('That row is already in the books. Reverse the entry instead.')
  const note = textFrom(reason, 'Setting a row aside needs a reason.').trim()
  update(db, 'bank_rows', row.id, { status: 'ignored', note })
  return true
}

export function restoreBankRow(db: Books, { rowId }: { rowId: number }): true {
  const row = existingBankRow(db, rowId)
  if (row.status !== 'ignored') throw new Error('Only a row that was set aside can be put back.')
  update(db, 'bank_rows', row.id, { status: 'new', note: '' })
  return true
}

/**
 * Sets the rows of a card charge and its fee aside, since the charge reaches the books by another way. When one of them
 * is there already, the other way is closed.
 */
export function passOverCharge(db: Books, reference: string, reason: string): void {
  if (!reference) return
  const found = rows<BankRow>(
    db,
    "SELECT * FROM bank_rows WHERE reference IN (?, ?) AND reference <> ''",
    reference,
    feeReference(reference),
  )
  for (const { entry_id: entryId } of found) {
    if (entryId === null || reversalOf(db, entryId) !== null) continue
    throw new Error(
      `That charge is in the books already: the card feed brought it, and it became entry ${entryId}. Reverse that entry, and record the payment then.`,
    )
  }
  for (const { id, status } of found) if (status === 'new') ignoreBankRow(db, { rowId: id, reason })
}
