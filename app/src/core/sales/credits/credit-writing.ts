/** Writing a credit note or a write-off. It stays a draft, outside the books, until it is issued. */
import { existingCustomer } from '../../customers/customers'
import { dayFrom, listFrom, oneOf, textOf } from '../../input'
import { type Books, insert, transact } from '../../ledger/books'
import { type NumberSeries, nextNumber, takeNumber } from '../../ledger/numbering'
import { pickFor } from '../../ledger/own-accounts'
import { requireReason } from '../../trade/credits'
import { insertLines } from '../../trade/lines'
import { type LineInput, readLines, type SalesLine, taxRateFrom } from '../lines'
import { issueCreditMemo } from './credit-issuing'
import { CREDIT_KINDS, type CreditKind } from './credit-notes'

export interface NewCreditMemo {
  customerId: number
  memoDate: string
  kind?: CreditKind | null
  taxRateBp?: number | null
  reason: string
  memo?: string | null
  lines: LineInput[]
  /** Issues it at once, in the same transaction, in place of leaving it a draft. */
  issue?: boolean | null
}

const NUMBERS: NumberSeries = { name: 'credit', prefix: 'CM', first: 1001 }

export const nextCreditNumber = (db: Books): string => nextNumber(db, NUMBERS)

/** Writes a note under the next number and gives its id. Its lines keep the order they come in. */
export function createCreditMemo(db: Books, note: NewCreditMemo): number {
  const memoDate = dayFrom(note.memoDate, 'The credit date must be a date, as YYYY-MM-DD')
  const kind = oneOf(note.kind ?? 'credit', CREDIT_KINDS, `Not a kind of credit: ${note.kind}`)
  const given = listFrom(note.lines, 'A credit note needs at least one line')
  const taxRateBp = taxRateOf(note, kind)
  const reason = requireReason(note.reason)
  const customer = existingCustomer(db, note.customerId)
  const lines = kind === 'writeoff' ? writeOffLines(db, given) : creditLines(db, given)

  return transact(db, () => {
    const id = insert(db, 'credit_memos', {
      number: takeNumber(db, NUMBERS),
      customer_id: customer.id,
      memo_date: memoDate,
      kind,
      tax_rate_bp: taxRateBp,
      reason,
      memo: textOf(note.memo),
    })
    insertLines(db, 'credit_memo_lines', { credit_id: id }, lines)
    if (note.issue) issueCreditMemo(db, id)
    return id
  })
}

function taxRateOf(note: NewCreditMemo, kind: CreditKind): number {
  const taxRateBp = taxRateFrom(note.taxRateBp ?? 0)
  if (kind === 'writeoff' && taxRateBp !== 0) {
    throw new Error(
      'A write-off does not reverse sales tax. The tax was already remitted; recovering it is a claim on a return rather than an entry in the books. Write the invoice off at its full amount.',
    )
  }
  return taxRateBp
}

/** The lines of a credit note. Archived items are allowed: they may have been sold before. */
const creditLines = (db: Books, lines: LineInput[]): SalesLine[] => readLines(db, lines, { archivedItems: true })

/** The lines of a write-off. All go to the account for bad debts, whatever was sold, and none is taxed. */
function writeOffLines(db: Books, lines: LineInput[]): SalesLine[] {
  const accountOf = ({ revenueAccountCode: code }: LineInput) =>
    pickFor(db, { purpose: 'badDebts', what: 'bad debts', type: 'expense', named: code }).id
  return readLines(db, lines, { archivedItems: true, accountOf }).map((line) => ({ ...line, taxable: 0 }))
}
