/**
 * The screens of the window, and the registries through which the rooms join it: their screens, the dialogs that
 * other rooms open, and what they add to the search palette and the Overview. What nobody has registered is not offered
 * anywhere.
 */

import type { Markup } from '../core/html'
import type { InvoiceView } from '../core/sales/invoices'
import type { Icon } from './icons'

/** In the order of the sidebar. */
export const SCREENS = [
  { key: 'dashboard', label: 'Overview', icon: 'i-home' },
  { key: 'connections', label: 'Connections', icon: 'i-plug' },
  { key: 'invoices', label: 'Invoices', icon: 'i-invoice', group: 'sales' },
  { key: 'estimates', label: 'Estimates', icon: 'i-estimate', group: 'sales' },
  { key: 'salesorders', label: 'Sales orders', icon: 'i-order', group: 'sales' },
  { key: 'credits', label: 'Credit notes', icon: 'i-credit', group: 'sales' },
  { key: 'bills', label: 'Bills', icon: 'i-bill', group: 'buy' },
  { key: 'orders', label: 'Purchase orders', icon: 'i-cart', group: 'buy' },
  { key: 'banking', label: 'Bank and card', icon: 'i-bank', group: 'bank' },
  { key: 'reconcile', label: 'Reconcile', icon: 'i-reconcile', group: 'bank' },
  { key: 'jobs', label: 'Jobs', icon: 'i-jobs', group: 'work' },
  { key: 'time', label: 'Time', icon: 'i-time', group: 'work' },
  { key: 'payroll', label: 'Payroll', icon: 'i-payroll', group: 'work' },
  { key: 'stock', label: 'Stock', icon: 'i-stock', group: 'stock' },
  { key: 'assets', label: 'Fixed assets', icon: 'i-asset', group: 'stock' },
  { key: 'journal', label: 'Journal', icon: 'i-journal', group: 'books' },
  { key: 'accounts', label: 'Chart of accounts', icon: 'i-accounts', group: 'books' },
  { key: 'recurring', label: 'Recurring', icon: 'i-recurring', group: 'books' },
  { key: 'reports', label: 'Reports', icon: 'i-reports', group: 'books' },
  { key: 'close', label: 'Close the books', icon: 'i-close', group: 'books' },
] as const satisfies readonly { key: string; label: string; icon: Icon; group?: GroupKey }[]

export type ScreenKey = (typeof SCREENS)[number]['key']

export const GROUPS = {
  sales: 'Sales',
  buy: 'Purchases',
  bank: 'Banking',
  work: 'Work and pay',
  stock: 'Stock and assets',
  books: 'Accounting',
}

export type GroupKey = keyof typeof GROUPS

/** The title bar's words for each screen, in the order of the search palette. */
export const TITLES: Record<ScreenKey, string> = {
  dashboard: 'Overview',
  connections: 'Connections',
  journal: 'Journal',
  accounts: 'Chart of accounts',
  invoices: 'Invoices',
  estimates: 'Estimates',
  bills: 'Bills and vendors',
  orders: 'Purchase orders',
  stock: 'Stock',
  credits: 'Credit notes',
  banking: 'Bank and card',
  jobs: 'Jobs',
  time: 'Time',
  salesorders: 'Sales orders',
  assets: 'Fixed assets',
  payroll: 'Payroll',
  recurring: 'Recurring',
  reconcile: 'Reconcile',
  reports: 'Reports',
  close: 'Close the books',
}

/** Each screen's routine, which asks for everything the screen shows and draws it. */
export const screens: { [Key in ScreenKey]?: () => Promise<void> } = {}

/** The dialogs and commands that the frame and other rooms may open, each registered by the room that owns it. */
export interface Actions {
  askToSignIn(): void
  askWhoIsThere(): void
  assembliesForm(): void
  assistantForm(): void
  billForm(): void
  cashFlowForm(): void
  checkForUpdate(): void
  classReport(): void
  connectionsForm(): void
  /** Asks for what waits to be banked and what was banked, and gives the function that draws it. */
  deposits(): Promise<(place: HTMLElement) => void>
  drawHostingFoot(): void
  drawWhoAmI(): void
  emailForm(mail: { kind: 'invoice' | 'quote'; id: number; number: string; who: string; to: string }): void
  entryForm(): void
  estimateForm(): void
  invoiceForm(): void
  joinHostForm(): void
  locationsForm(): void
  lotsForm(): void
  newCustomer(): void
  newItem(): void
  newVendor(): void
  payLinkFor(invoiceId: number, invoice: InvoiceView): void
  peopleForm(): void
  runBackup(): void
  salesTaxForm(): void
  shareForm(): void
  sharingForm(): void
  showBill(id: number): void
  showFolderState(): void
  showInvoice(id: number): void
  showLedger(accountId: number): void
  taxTrialBalanceForm(): void
  vendorCreditForm(): void
  /** Asks for the credit notes had from vendors, and gives the function that draws them. */
  vendorCredits(): Promise<(place: HTMLElement) => void>
  workpaperForm(): void
}

export const actions: Partial<Actions> = {}

/** A record that the search palette finds by any of its words. */
export interface Findable {
  words: string
  note?: string
  icon: Icon
  open(): void
}

/** Gives the newest records that hold every word of the typed text, and at most so many. */
export type Finder = (typed: string, limit: number) => Promise<Findable[]>

/** Who fetches the records that the search palette finds, in the order in which it lists them. */
export const finders: { invoices?: Finder; bills?: Finder } = {}

/** Something that waits for the person: a line of the Overview's list, which leads to where it is dealt with. */
export interface Waiting {
  urgency?: 'warn' | 'bad'
  title: string
  /** Goes on after the title, in plain weight. */
  about?: string
  detail?: string
  amountCents?: number
  open(): void
}

/** What a room adds to the Overview. */
export interface OverviewPart {
  waiting?: Waiting[]
  /** What the list may say when nothing waits at all, such as "the books are backed up". */
  allIsWell?: string
  /** Stands beside the list: a note, or a `tile`. */
  beside?: Markup
  /** Stands below everything, as wide as the screen. */
  below?: Markup
  /** Runs once the markup is in the page. */
  wire?(): void
}

/** Who adds to the Overview, in the order in which it shows them. Each is asked at every drawing. */
export const overview: { backups?: () => Promise<OverviewPart>; receipts?: () => Promise<OverviewPart> } = {}
