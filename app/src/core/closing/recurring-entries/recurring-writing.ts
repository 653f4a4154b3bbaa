/**
 * Creates recurring transactions. The accounts must exist now; whether they are still in use is checked at each
 * posting.
 */
import { checkMayAlso } from '../../access/users'
import { amountFrom, dayFrom, listFrom, nameFrom, oneOf, priceFrom, textOf, wholeFrom } from '../../input'
import { accountByCode } from '../../ledger/accounts'
import { type Books, insert } from '../../ledger/books'
import { plainMoney, sumOf } from '../../ledger/money'
import { existingVendor } from '../../purchasing/vendors'
import { checkLength } from '../../trade/lines'
import { KINDS, type RecurringTemplate, type TemplateLine } from './recurring'
import { type Frequency, firstOccurrence, frequencyFrom, isByWeek } from './schedule'

export interface NewRecurring {
  name: string
  /** By default an entry. */
  kind?: RecurringTemplate['kind'] | null
  frequency: Frequency
  /** By default the day of the start date. */
  dayOfMonth?: number | null
  startDate: string
  endDate?: string | null
  memo?: string | null
  lines: TemplateLine[]
  vendorId?: number | null
  reference?: string | null
}

export function createRecurring(db: Books, asked: NewRecurring): number {
  const name = nameFrom(asked.name, 'A recurring transaction needs a name')
  const kind = oneOf(asked.kind ?? 'entry', KINDS, `Not something that can recur: ${asked.kind}`)
  const frequency = frequencyFrom(asked.frequency)
  const startDate = dayFrom(asked.startDate, 'A start date is needed, as YYYY-MM-DD')
  const endDate = asked.endDate == null ? null : dayFrom(asked.endDate, 'An end date must be YYYY-MM-DD')
  if (endDate && endDate < startDate) throw new Error('A recurring transaction cannot end before it starts')
  const given = listFrom(asked.lines, 'A recurring transaction needs at least one line')
  const day = asked.dayOfMonth ?? Number(startDate.slice(8))
  const dayOfMonth = wholeFrom(day, 'The day of the month must be 1 to 31', 1, 31)
  const content =
    kind === 'bill' ? billOf(db, asked, given) : { vendorId: null, payload: { lines: entryOf(db, given) } }
  // Every list of templates has all their lines.
  const texts = content.payload.lines.map(({ memo = '', description = memo }: TemplateLine) => ({ description }))
  checkLength(texts, 'recurring transaction')

  return insert(db, 'recurring', {
    name,
    kind,
    frequency,
    day_of_month: isByWeek(frequency) ? null : dayOfMonth,
    start_date: startDate,
    end_date: endDate,
    next_date: firstOccurrence(startDate, { frequency, dayOfMonth }),
    memo: textOf(asked.memo),
    payload: JSON.stringify(content.payload),
    vendor_id: content.vendorId,
  })
}

function entryOf(db: Books, given: TemplateLine[]) {
  const lines = given.map((line, index) => entryLine(db, line ?? {}, `Line ${index + 1}`))
  const debits = sumOf(lines, ({ debit }) => debit)
  const credits = sumOf(lines, ({ credit }) => credit)
  if (debits !== credits) {
    throw new Error(`This does not balance: debits ${plainMoney(debits)}, credits ${plainMoney(credits)}`)
  }
  return lines
}

function entryLine(db: Books, line: TemplateLine, name: string) {
  const accountCode = codeOf(db, line, name)
  const debit = priceFrom(line.debit ?? 0, `${name}: amounts must be whole cents, zero or more`)
  const credit = priceFrom(line.credit ?? 0, `${name}: amounts must be whole cents, zero or more`)
  if (debit > 0 === credit > 0) throw new Error(`${name}: a line is either a debit or a credit`)
  return { accountCode, debit, credit, memo: textOf(line.memo) }
}

function billOf(db: Books, { vendorId, reference }: NewRecurring, given: TemplateLine[]) {
  checkMayAlso(db, 'bills:create', 'enters bills')
  if (!vendorId) throw new Error('A recurring bill needs a vendor')
  const vendor = existingVendor(db, vendorId)
  const lines = given.map((line, index) => billLine(db, line ?? {}, `Line ${index + 1}`))
  return { vendorId: vendor.id, payload: { lines, reference: textOf(reference) } }
}

const billLine = (db: Books, line: TemplateLine, name: string) => ({
  accountCode: codeOf(db, line, name),
  description: textOf(line.description),
  amount: amountFrom(line.amount, `${name}: amount must be a positive whole number of cents`),
})

function codeOf(db: Books, { accountCode }: TemplateLine, name: string): string {
  const account = accountByCode(db, accountCode)
  if (!account) throw new Error(`${name}: no account numbered ${accountCode}`)
  return account.code
}
