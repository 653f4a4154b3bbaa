/** Describes the arguments of the assistants' tools. An argument means the same in every tool that has it. */
import { SCHEDULES } from '../closing/papers/workpapers'
import { LINK_TARGETS } from '../documents/attaching'
import { DOCUMENT_KINDS } from '../documents/filing'
import { ACCOUNT_TYPES } from '../ledger/accounts'

/** The part of JSON Schema that the tools use. */
export interface Schema {
  type: 'object' | 'array' | 'string' | 'integer' | 'boolean'
  description?: string
  enum?: readonly string[]
  items?: Schema
  properties?: Record<string, Schema>
  required?: readonly string[]
  anyOf?: readonly Schema[]
  additionalProperties?: false
}

const text = (description: string): Schema => ({ type: 'string', description })
const whole = (description: string): Schema => ({ type: 'integer', description })
const truth = (description: string): Schema => ({ type: 'boolean', description })
const lines = (description: string, items: Omit<Schema, 'type'>): Schema => ({
  type: 'array',
  description,
  items: { type: 'object', ...items },
})

/** Writes words as a list: `"entry", "invoice"`. */
const quoted = (words: readonly string[]): string => words.map((word) => `"${word}"`).join(', ')

const JOURNAL_LINES = lines(
  'The two sides of the entry. Each line is {code, debit, credit, memo}: `code` is an account number, and exactly one of `debit` or `credit` is a positive number of whole cents. Debits must equal credits or the entry is refused.',
  {
    properties: {
      code: text('The account number this side goes to.'),
      debit: whole('Whole cents, or omit if this is a credit.'),
      credit: whole('Whole cents, or omit if this is a debit.'),
      memo: text('A note on this line alone.'),
    },
    required: ['code'],
  },
)

const revenueAccountCode = text('The revenue account this line earns into, such as 4000.')
const itemCode = text('An item code, if this line is for a stocked item.')

export const INVOICE_LINES = lines(
  'What the customer is being charged for. Each line is {description, qty, unitPrice, revenueAccountCode}: `qty` is in thousandths, so three hours is 3000 and one of a thing is 1000, and `unitPrice` is whole cents. The line total is worked out from the two, so do not send one.',
  {
    properties: {
      description: text('What is being charged for.'),
      qty: whole('Thousandths. One unit is 1000; 2.5 hours is 2500.'),
      unitPrice: whole('The price of one unit, in whole cents.'),
      revenueAccountCode,
      itemCode,
    },
    required: ['description', 'qty', 'unitPrice'],
    // Some clients accept only complete schemas in `anyOf`.
    anyOf: [
      { type: 'object', properties: { revenueAccountCode }, required: ['revenueAccountCode'] },
      { type: 'object', properties: { itemCode }, required: ['itemCode'] },
    ],
  },
)

export const BILL_LINES = lines(
  'What the vendor is charging for. Each line is {accountCode, description, amount}: `accountCode` is the expense or asset account it belongs to and `amount` is the whole cents for that line. There are no debits and credits here. A bill is already one-sided.',
  {
    properties: {
      accountCode: text('The account this cost belongs to, such as 5000.'),
      description: text('What it was for.'),
      amount: whole('Whole cents for this line. Never a decimal.'),
    },
    required: ['accountCode', 'amount'],
  },
)

const schedules = SCHEDULES.map(({ key }) => key)

export const ARG_TYPES: Record<string, Schema> = {
  accountCode: text('The account number the money moves through, such as 1000 for the bank.'),
  accountId: whole('The id of an account, from list_accounts.'),
  address: text('A postal address, as it should print.'),
  amount: whole('Whole cents. 45.50 is 4550. Never a decimal.'),
  asAt: text('A date, YYYY-MM-DD. Omit for today.'),
  asOf: text('A date, YYYY-MM-DD. Omit for today.'),
  base64: text('The file itself, base64-encoded, with no data: prefix.'),
  billable: truth('Whether these hours can be billed to a customer.'),
  billId: whole('The id of a bill, from list_bills.'),
  classId: whole('The id of a class, from list_classes.'),
  code: text('An account number, such as 6400.'),
  customerId: whole('The id of a customer, from list_customers.'),
  date: text('The date the transaction happened, YYYY-MM-DD. Not the date it was typed.'),
  description: text('What it was, in a few words.'),
  due: text('When it falls due, YYYY-MM-DD. Omit to use the agreed terms.'),
  email: text('An email address.'),
  entryId: whole('The id of a journal entry, from list_entries.'),
  filename: text('What the file is called, including its extension.'),
  from: text('The first day of the period, YYYY-MM-DD.'),
  hours: whole('Thousandths of an hour. 7.5 hours is 7500.'),
  id: whole('The id of the thing being acted on.'),
  invoiceId: whole('The id of an invoice, from list_invoices.'),
  jobId: whole('The id of a job, from list_jobs.'),
  kind: text(`What the document is: ${quoted(DOCUMENT_KINDS)}.`),
  limit: whole('How many rows at most. Defaults to a sensible number.'),
  lines: JOURNAL_LINES,
  memo: text('What it was for, in a sentence somebody will read in a year.'),
  minCents: whole('Ignore anything smaller than this, in whole cents.'),
  name: text('The name, as it should appear on a document.'),
  onlyAccountTypes: {
    type: 'array',
    description: 'Only tag lines on these kinds of account: revenue, expense, asset, liability, equity.',
    items: { type: 'string', enum: ACCOUNT_TYPES },
  },
  phone: text('A telephone number.'),
  ref: text('Their reference: an invoice number, a receipt number.'),
  rollUp: truth("Put a child class's figures in its parent's column."),
  schedules: {
    type: 'array',
    description: `Which sheets to include. Omit for all of them. Any of: ${quoted(schedules)}.`,
    items: { type: 'string', enum: schedules },
  },
  targetId: whole('The id of the journal entry, invoice or payment that the file belongs to.'),
  targetType: { ...text(`What it is attached to: ${quoted(LINK_TARGETS)}.`), enum: LINK_TARGETS },
  terms: whole('How many days until payment is due.'),
  through: text('Up to and including this date, YYYY-MM-DD.'),
  to: text('The last day of the period, YYYY-MM-DD.'),
  type: text(`What kind of account it is: ${ACCOUNT_TYPES.join(', ')}.`),
  vendorId: whole('The id of a vendor, from list_vendors.'),
  workerId: whole('The id of a worker.'),
}
