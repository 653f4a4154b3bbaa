/** The words and tones of states and kinds, and small helpers of wording, so that every screen reads one vocabulary. */
import { addDays as dateAfter, today } from '../core/dates'
import { money } from './format'
import type { Tone } from './pieces'

type Tones = Record<string, Tone>
type Words = Record<string, string>

export const EST_PILL: Tones = { sent: 'warn', expired: 'bad', accepted: 'ok', declined: 'bad', converted: 'ok' }
export const EST_SAYS: Words = {
  draft: 'not sent yet',
  sent: 'waiting on them',
  expired: 'nobody answered',
  accepted: 'won',
  declined: 'lost',
  converted: 'invoiced',
}

export const SO_PILL: Tones = { open: 'warn', closed: 'ok' }
export const JOB_PILL: Tones = { open: 'warn', done: 'ok' }
export const CREDIT_PILL: Tones = { issued: 'ok', entered: 'ok', void: 'bad' }

export const PO_SAYS: Words = {
  draft: 'not sent yet',
  sent: 'with the supplier',
  closed: 'closed',
  cancelled: 'cancelled',
}

export const METHOD_LABEL: Words = {
  straight_line: 'straight line',
  declining_balance: 'declining balance',
  none: 'not depreciated',
}

export const KIND_LABEL: Words = { employee: 'employee', contractor: 'contractor' }

export const FREQ_LABEL: Words = {
  weekly: 'every week',
  fortnightly: 'every two weeks',
  monthly: 'every month',
  quarterly: 'every quarter',
  yearly: 'every year',
}

/** A week starts on Monday. */
export const DOW = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun']

const ROLE_WORDS: Words = {
  owner: 'Owner',
  bookkeeper: 'Bookkeeper',
  accountant: 'Accountant',
  sales: 'Sales',
  payroll: 'Payroll',
  readonly: 'Read only',
}

export const roleWord = (role: string): string => ROLE_WORDS[role] ?? role

/** The roles that can be given. The owner's is not among them. */
export const ROLE_LIST = [
  { value: 'bookkeeper', words: 'Bookkeeper: the day-to-day books' },
  { value: 'accountant', words: 'Accountant: reads all, posts adjustments, closes periods' },
  { value: 'sales', words: 'Sales: invoices, quotes and customers' },
  { value: 'payroll', words: 'Payroll: payroll only' },
  { value: 'readonly', words: 'Read only: looks and prints, posts nothing' },
]

/** The files of the import from QuickBooks Desktop, and where each is found there. */
export const QB_SLOTS = [
  {
    key: 'trialBalance',
    title: 'Trial Balance',
    help: 'Reports → Accountant & Taxes → Trial Balance, as at your cutover date. Required.',
    needed: true,
  },
  {
    key: 'openInvoices',
    title: 'A/R Aging Detail',
    help: 'Reports → Customers & Receivables. Every invoice still unpaid.',
    needed: false,
  },
  {
    key: 'openBills',
    title: 'A/P Aging Detail',
    help: 'Reports → Vendors & Payables. Every bill still unpaid.',
    needed: false,
  },
  {
    key: 'accounts',
    title: 'Chart of Accounts',
    help: 'Lists → Chart of Accounts → Excel → Export. Gives each account its proper type.',
    needed: false,
  },
  {
    key: 'customers',
    title: 'Customer list',
    help: 'Optional. Brings over addresses, phone numbers and terms.',
    needed: false,
  },
  {
    key: 'vendors',
    title: 'Vendor list',
    help: 'Optional, same as customers.',
    needed: false,
  },
  {
    key: 'iif',
    title: 'An .IIF file',
    help: 'QuickBooks Desktop → File → Utilities → Export → Lists to IIF. Can stand in for the three lists above.',
    needed: false,
  },
]

/** The Monday of a date's week. */
export function weekOf(date = today()): string {
  const daysSinceMonday = (new Date(date).getUTCDay() + 6) % 7
  return addDays(date, -daysSinceMonday)
}

export const addDays = (date: string, days: number): string => dateAfter(date, days) ?? date

/** "1st", "2nd", "11th", "23rd". */
export function ordinal(day: number): string {
  const isTeen = Math.floor((day % 100) / 10) === 1
  return `${day}${(!isTeen && ['', 'st', 'nd', 'rd'][day % 10]) || 'th'}`
}

/** The hourly rate of a pay run's weeks, or their range. */
export function regularRateCell(weeks: readonly { hours: number; regularRate: number }[]): string {
  const rates = weeks.filter(({ hours }) => hours > 0).map(({ regularRate }) => regularRate)
  const [lowest, highest] = [Math.min(...rates), Math.max(...rates)]
  if (!rates.length) return ''
  return lowest === highest ? money(lowest) : `${money(lowest)}–${money(highest)}`
}

/** A file's size. */
export function size(bytes: number | null | undefined): string {
  if (!bytes) return '0 KB'
  if (bytes < 1_048_576) return `${Math.max(1, Math.round(bytes / 1024))} KB`
  return `${(bytes / 1_048_576).toFixed(1)} MB`
}
