/**
 * The screens of the window, and the registries through which the rooms join it: their screens, the dialogs that
 * other rooms open, and what they add to the search palette and the Overview. `rooms.ts` brings them all in, before
 * anything is drawn.
 */
import type { Area } from '../core/access/permissions'
import type { Drawable } from '../core/html'
import type { Icon } from './icons'
import type { Dialog, Offer } from './rights'

/** In the order of the sidebar. Whoever may read nothing in the area of a screen is not offered it. */
export const SCREENS = [
  { key: 'dashboard', label: 'Overview', icon: 'i-home', area: 'reports' },
  { key: 'connections', label: 'Connections', icon: 'i-plug', area: 'company' },
  { key: 'invoices', label: 'Invoices', icon: 'i-invoice', group: 'sales', area: 'sales' },
  { key: 'estimates', label: 'Estimates', icon: 'i-estimate', group: 'sales', area: 'sales' },
  { key: 'salesorders', label: 'Sales orders', icon: 'i-order', group: 'sales', area: 'sales' },
  { key: 'credits', label: 'Credit notes', icon: 'i-credit', group: 'sales', area: 'sales' },
  { key: 'bills', label: 'Bills', icon: 'i-bill', group: 'buy', area: 'purchases' },
  { key: 'orders', label: 'Purchase orders', icon: 'i-cart', group: 'buy', area: 'purchases' },
  { key: 'banking', label: 'Bank and card', icon: 'i-bank', group: 'bank', area: 'sales' },
  { key: 'reconcile', label: 'Reconcile', icon: 'i-reconcile', group: 'bank', area: 'banking' },
  { key: 'jobs', label: 'Jobs', icon: 'i-jobs', group: 'work', area: 'ledger' },
  { key: 'time', label: 'Time', icon: 'i-time', group: 'work', area: 'time' },
  { key: 'payroll', label: 'Payroll', icon: 'i-payroll', group: 'work', area: 'payroll' },
  { key: 'stock', label: 'Stock', icon: 'i-stock', group: 'stock', area: 'ledger' },
  { key: 'assets', label: 'Fixed assets', icon: 'i-asset', group: 'stock', area: 'ledger' },
  { key: 'journal', label: 'Journal', icon: 'i-journal', group: 'books', area: 'ledger' },
  { key: 'accounts', label: 'Chart of accounts', icon: 'i-accounts', group: 'books', area: 'chart' },
  { key: 'recurring', label: 'Recurring', icon: 'i-recurring', group: 'books', area: 'ledger' },
  { key: 'reports', label: 'Reports', icon: 'i-reports', group: 'books', area: 'reports' },
  { key: 'close', label: 'Close the books', icon: 'i-close', group: 'books', area: 'period' },
] as const satisfies readonly { key: string; label: string; icon: Icon; group?: GroupKey; area: Area }[]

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

/** What a screen shows. */
export interface Page {
  /** Stands in place of the screen's own, when it shows one of its records. */
  title?: string
  body: Drawable
  /** Stand in the title bar, the main one last. */
  buttons?: Drawable
}

/**
 * Each screen's routine: it asks the books for everything that the screen shows, each time it is drawn. One that can show
 * a record in place of them all gets its id.
 */
export const screens = {} as Record<ScreenKey, (id?: number) => Promise<Page>>

/**
 * The dialogs and commands that the frame and other rooms may open. Each room that offers one declares it beside the
 * place where it registers it. Here stand those that the frame itself offers, of whatever room they will be.
 */
export interface Actions {
  askToSignIn(): void
  askWhoIsThere(): Promise<void>
  assistantForm: Dialog
  billForm: Dialog
  checkForUpdate(): void
  connectionsForm: Dialog
  drawHostingFoot(): void
  entryForm: Dialog
  estimateForm: Dialog
  /** The books that this computer has joined do not answer. */
  hostMissing(failure: Error): void
  /** Brings in the transactions of another program's file. */
  iifImportForm: Dialog
  invoiceForm: Dialog
  joinHostForm: Dialog
  letterheadForm: Dialog
  newCustomer: Dialog
  newVendor: Dialog
  peopleForm: Dialog
  runBackup: Dialog
  shareForm: Dialog
  sharingForm: Dialog
  showBill: Dialog<[id: number]>
  showFolderState(): void
  showInvoice: Dialog<[id: number]>
  showLedger: Dialog<[accountId: number]>
  /** Tells an accountant that these books are a copy. */
  showWhoseBooks(): void
}

export const actions = {} as Actions

/** A record that the search palette finds by any of its words. */
export interface Findable {
  words: string
  note?: string
  icon: Icon
  open(): unknown
}

/** Gives the newest records that hold every word of the typed text, and at most so many. */
export type Finder = (typed: string, limit: number) => Promise<Findable[]>

/** Who fetches the records that the search palette finds, in the order in which it lists them. */
export const finders = {} as { invoices: Finder; bills: Finder; entries: Finder }

/** Something that waits for the person: a line of the Overview's list, which leads to where it is dealt with. */
export interface Waiting {
  urgency?: 'warn' | 'bad'
  title: string
  /** Goes on after the title, in plain weight. */
  about?: string
  detail?: string
  amountCents?: number
  /** Where more of it is seen. Whoever may not see it reads the line alone. */
  open: Offer
}

/** What a room adds to the Overview. */
export interface OverviewPart {
  waiting?: Waiting[]
  /** What the list may say when nothing waits at all, such as "the books are backed up". */
  allIsWell?: string
  /** Stands beside the list: a note, or a `tile`. */
  beside?: Drawable
}

/** Who adds to the Overview, in the order in which it shows them. Each is asked at every drawing. */
export const overview = {} as {
  /** Comes before what is late: it is told once. */
  accounts: () => Promise<OverviewPart>
  backups: () => Promise<OverviewPart>
  links: () => Promise<OverviewPart>
  /** They are counted over all the years, which takes a while: the screen is drawn before. */
  receipts: () => Promise<OverviewPart>
  /** Stands below everything, as wide as the screen. */
  below: () => Drawable
}
