/**
 * The tools that AI assistants may use. Each runs one operation, with the same checks and refusals as in the window.
 * Nothing else in the books can be reached by an assistant.
 */
import { BILL_LINES, INVOICE_LINES, type Schema } from './argument-types'

export interface Tool {
  name: string
  op: string
  /** Whether it changes the books, or saves a file in the company folder. */
  writes: boolean
  /** The description for the assistant. */
  about: string
  args?: string[]
  required?: string[]
  /** The operation's names for arguments that the assistant knows by another name. */
  maps?: Record<string, string>
  /** The argument that is set to today when the assistant leaves it out: it may not know the date. */
  fills?: string
  /**
   * What the tool does to an entry. The document that made the entry may then disagree with it, so the answer warns of
   * that.
   */
  changesEntry?: 'reversed' | 'corrected'
  /** The only fields of the operation's answer that the assistant gets. */
  returns?: string[]
  /** Arguments that mean something else in this tool. */
  types?: Record<string, Schema>
}

const reading: Omit<Tool, 'writes'>[] = [
  {
    name: 'where_things_stand',
    op: 'company:today',
    about:
      "Today's date, the company's name, how far the books are locked, and the first and last dates anything is posted. Call this first whenever a question speaks of this year, so far or now: such a question needs a period, and the date is to be taken from this computer.",
  },
  { name: 'list_accounts', op: 'accounts:list', about: 'The chart of accounts, without those that are archived.' },
  {
    name: 'trial_balance',
    op: 'reports:trialBalance',
    args: ['asAt'],
    maps: { asAt: 'to' },
    about: 'The trial balance up to a date, or over everything posted when no date is given.',
  },
  {
    name: 'account_ledger',
    op: 'reports:ledger',
    args: ['accountId', 'from', 'to'],
    required: ['accountId'],
    about: 'Every movement on one account between two dates.',
  },
  {
    name: 'list_entries',
    op: 'entries:list',
    args: ['from', 'to', 'limit'],
    about: 'The journal entries of a period, newest first.',
  },
  { name: 'get_entry', op: 'entries:get', args: ['id'], required: ['id'], about: 'One journal entry with its lines.' },
  { name: 'list_invoices', op: 'invoices:list', about: 'The invoices, each with its status and what is outstanding.' },
  { name: 'list_bills', op: 'bills:list', about: 'The bills from vendors, each with what is still unpaid.' },
  { name: 'list_customers', op: 'customers:list', about: 'The customers.' },
  {
    name: 'income_statement',
    op: 'reports:income',
    args: ['from', 'to'],
    required: ['from', 'to'],
    fills: 'to',
    about: 'Profit and loss for a period.',
  },
  {
    name: 'balance_sheet',
    op: 'reports:balance',
    args: ['asOf'],
    fills: 'asOf',
    about: 'The balance sheet at a date.',
  },
  {
    name: 'cash_flow',
    op: 'reports:cashFlow',
    args: ['from', 'to'],
    required: ['from', 'to'],
    fills: 'to',
    about: 'The cash-flow statement for a period, by the indirect method.',
  },
  {
    name: 'money_owed_to_us',
    op: 'reports:aging',
    args: ['asOf'],
    fills: 'asOf',
    about: 'What customers owe, by customer and by how late it is.',
  },
  {
    name: 'money_we_owe',
    op: 'reports:apAging',
    args: ['asOf'],
    fills: 'asOf',
    about: 'What is owed to vendors, by vendor and by how late it is.',
  },
  {
    name: 'profit_by_class',
    op: 'reports:byClass',
    args: ['from', 'to', 'rollUp'],
    required: ['from', 'to'],
    fills: 'to',
    about:
      'Profit and loss by class, with a column for what is unclassified and a check that the columns add up to the plain profit and loss.',
  },
  {
    name: 'job_profit',
    op: 'jobs:profit',
    args: ['jobId'],
    required: ['jobId'],
    about: 'What one job was quoted at and invoiced, what its labour and materials cost, and the margin.',
  },
  {
    name: 'unbilled_time',
    op: 'time:unbilled',
    args: ['customerId', 'jobId', 'through'],
    about: 'Billable hours that are on no invoice yet.',
  },
  { name: 'list_jobs', op: 'jobs:list', about: 'The jobs.' },
  { name: 'list_classes', op: 'classes:list', about: 'The classes that a transaction can be tagged to.' },
  { name: 'list_items', op: 'items:list', about: 'The items and services that are sold.' },
  {
    name: 'receipts_missing',
    op: 'docs:missing',
    args: ['from', 'to', 'minCents'],
    maps: { minCents: 'thresholdCents' },
    about: 'Money that was spent without a receipt to show for it, the largest first.',
  },
  { name: 'list_vendors', op: 'vendors:list', about: 'The vendors.' },
  {
    name: 'locked_through',
    op: 'lock:get',
    about: 'The date the books are closed through. Entries on or before it are refused.',
  },
  {
    name: 'check_entry',
    op: 'entry:check',
    args: ['date', 'memo', 'lines'],
    required: ['date', 'lines'],
    about:
      'Try an entry without posting it, and get the warnings that it raises. Worth doing before post_entry on anything unusual.',
  },
]

const writing: Omit<Tool, 'writes'>[] = [
  {
    name: 'save_to_excel',
    op: 'workpapers:build',
    args: ['from', 'to', 'schedules'],
    required: ['from'],
    fills: 'to',
    returns: ['relPath', 'bytes', 'sheets'],
    about:
      'Save an Excel workbook (.xlsx) of the books into the company folder, one sheet per schedule: trial balance, income statement, balance sheet, receivables and payables ageing, and general ledger detail. Returns where it was saved, relative to the company folder. Use this rather than building a spreadsheet from figures you read.',
  },
  {
    name: 'post_entry',
    op: 'entries:post',
    args: ['date', 'memo', 'lines'],
    required: ['date', 'lines'],
    about:
      'Post a journal entry. `lines` is an array of { accountId, debit, credit } in whole cents; the two sides must total the same or it is refused.',
  },
  {
    name: 'edit_entry',
    op: 'entries:correct',
    args: ['id', 'date', 'memo', 'lines'],
    required: ['id', 'lines'],
    changesEntry: 'corrected',
    about:
      'Change a posted entry. It is reversed and the corrected version is posted beneath it, so the history still shows what was there before. That is how an auditor expects a correction to look. Give the date of the entry too: without one, the corrected version moves to today. An invoice, a bill or another document that made the entry stays as it was: the answer then carries a warning of what no longer agrees, and what to do instead.',
  },
  {
    name: 'void_entry',
    op: 'entries:reverse',
    args: ['id', 'date', 'memo'],
    required: ['id'],
    changesEntry: 'reversed',
    about:
      'Void a posted entry. It stays where it is, and a reversing entry is posted against it. Give the date of the entry too: without one, the amount stays in its month and is taken out of this one. An invoice, a bill or another document that made the entry stays as it was: the answer then carries a warning of what no longer agrees, and what to do instead.',
  },
  {
    name: 'attach_receipt',
    op: 'docs:attachBytes',
    args: ['targetType', 'targetId', 'filename', 'base64', 'kind', 'date'],
    required: ['targetType', 'targetId', 'filename', 'base64'],
    about:
      "File a photograph or PDF against a journal entry, an invoice or a payment. `base64` is the file itself. A bill's receipt goes on the entry that post_bill returned, because that is what the books show. The same file sent twice is stored once.",
  },
  {
    name: 'log_time',
    op: 'time:log',
    args: ['workerId', 'date', 'hours', 'jobId', 'customerId', 'description', 'billable'],
    required: ['workerId', 'date', 'hours'],
    about:
      'Record hours worked. `hours` is thousandths, so 7.5 hours is 7500. Posts nothing: an hour becomes accounting when it is billed or paid.',
  },
  {
    name: 'tag_to_class',
    op: 'classify:entry',
    args: ['entryId', 'classId', 'onlyAccountTypes'],
    required: ['entryId'],
    about: 'Put a class on every line of a journal entry. Tagging posts nothing.',
  },
  {
    name: 'create_account',
    op: 'accounts:create',
    args: ['code', 'name', 'type'],
    required: ['code', 'name', 'type'],
    about: 'Add an account to the chart. Its type is asset, liability, equity, revenue or expense.',
  },
  {
    name: 'create_customer',
    op: 'customers:create',
    args: ['name', 'email', 'phone', 'address', 'terms'],
    required: ['name'],
    maps: { terms: 'termsDays' },
    about: 'Add a customer. Name is the only thing required; terms is a number of days.',
  },
  {
    name: 'create_vendor',
    op: 'vendors:create',
    args: ['name', 'email', 'phone', 'address', 'terms'],
    required: ['name'],
    maps: { terms: 'termsDays' },
    about: 'Add a vendor. Name is the only thing required; terms is a number of days.',
  },
  {
    name: 'create_invoice',
    op: 'invoices:create',
    args: ['customerId', 'date', 'due', 'lines', 'memo'],
    required: ['customerId', 'date', 'lines'],
    maps: { date: 'issueDate', due: 'dueDate' },
    types: { lines: INVOICE_LINES },
    about: 'Raise an invoice as a draft. Use issue_invoice to post it.',
  },
  {
    name: 'issue_invoice',
    op: 'invoices:issue',
    args: ['id'],
    required: ['id'],
    about: 'Issue a draft invoice, which posts it to the books.',
  },
  {
    name: 'record_payment',
    op: 'invoices:payment',
    args: ['invoiceId', 'date', 'amount', 'accountCode', 'memo'],
    required: ['invoiceId', 'date', 'amount'],
    maps: { accountCode: 'depositAccountCode', memo: 'reference' },
    about: 'Record money received against an issued invoice.',
  },
  {
    name: 'enter_bill',
    op: 'bills:create',
    args: ['vendorId', 'date', 'due', 'lines', 'memo', 'ref'],
    required: ['vendorId', 'date', 'lines'],
    maps: { date: 'billDate', due: 'dueDate', ref: 'reference' },
    types: { lines: BILL_LINES },
    about:
      "Record a bill received from a vendor, as a draft. Nothing reaches the books until post_bill. Returns the bill's id.",
  },
  {
    name: 'post_bill',
    op: 'bills:enter',
    args: ['id'],
    about:
      'Post a draft bill to the books, so the money is owed. Returns the journal entry it made, whose id is what attach_receipt wants.',
  },
  {
    name: 'pay_bill',
    op: 'bills:pay',
    args: ['billId', 'date', 'amount', 'accountCode', 'memo'],
    required: ['billId', 'date', 'amount'],
    maps: { accountCode: 'payAccountCode', memo: 'reference' },
    about: 'Record a payment of a bill that has been posted.',
  },
]

export const TOOLS: readonly Tool[] = [
  ...reading.map((tool) => ({ ...tool, writes: false })),
  ...writing.map((tool) => ({ ...tool, writes: true })),
]

export const toolNamed = (name: unknown): Tool | undefined => TOOLS.find((tool) => tool.name === name)

/** The list of tools for the window. */
export const toolSummary = () => TOOLS.map(({ name, about, writes }) => ({ name, about, writes }))

/** Turns an assistant's arguments into the operation's payload. Only arguments that the tool declares are passed on. */
export function narrow({ args = [], maps = {}, fills }: Tool, sent: unknown, today: string): Record<string, unknown> {
  const given: Record<string, unknown> = sent !== null && typeof sent === 'object' ? { ...sent } : {}
  const payload = Object.fromEntries(
    args.filter((name) => given[name] !== undefined).map((name) => [maps[name] ?? name, given[name]]),
  )
  return fills === undefined || fills in payload ? payload : { ...payload, [fills]: today }
}
