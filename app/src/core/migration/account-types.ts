/**
 * The account types of QuickBooks, and what each becomes here. Types that are not listed are reported, never guessed.
 */
import type { AccountType, CashFlowSection } from '../ledger/accounts'
import { normalise } from '../table-files/headings'

/** The two accounts that invoices and bills are posted to. */
export type Role = 'ar' | 'ap'

interface AccountKind {
  /** Null for accounts that are never posted to, such as the one for estimates. */
  type: AccountType | null
  /** The lowest account number for this kind of account. */
  band: number
  /** Whether it is money, such as a bank account. */
  cashLike?: boolean
  /** Set for the account of all receivables, or of all payables. */
  role?: Role
  /** Its section of the cash flow statement. Missing for money, income and expenses, which need none. */
  cashFlow?: CashFlowSection
}

/** The kind of an account that is posted to. */
export interface PostedKind extends AccountKind {
  type: AccountType
}

/** Exported lists have short codes for the types, reports have words. */
const KINDS: [writtenAs: string[], kind: AccountKind][] = [
  [['bank', 'bank accounts'], { type: 'asset', band: 1000, cashLike: true }],
  [
    ['ar', 'accounts receivable', 'accounts receivable ar', 'accounts receivable a r'],
    { type: 'asset', band: 1200, role: 'ar', cashFlow: 'operating' },
  ],
  [['ocasset', 'other current assets', 'other current asset'], { type: 'asset', band: 1300, cashFlow: 'operating' }],
  [['fixasset', 'fixed assets', 'fixed asset'], { type: 'asset', band: 1500, cashFlow: 'investing' }],
  [['oasset', 'other assets', 'other asset'], { type: 'asset', band: 1700, cashFlow: 'investing' }],
  [
    ['ap', 'accounts payable', 'accounts payable ap', 'accounts payable a p'],
    { type: 'liability', band: 2000, role: 'ap', cashFlow: 'operating' },
  ],
  [['ccard', 'credit card', 'credit cards'], { type: 'liability', band: 2100, cashFlow: 'operating' }],
  [
    ['ocliab', 'other current liabilities', 'other current liability'],
    { type: 'liability', band: 2300, cashFlow: 'operating' },
  ],
  [
    ['ltliab', 'long term liabilities', 'long term liability'],
    { type: 'liability', band: 2700, cashFlow: 'financing' },
  ],
  [['equity'], { type: 'equity', band: 3000, cashFlow: 'financing' }],
  [['inc', 'income'], { type: 'revenue', band: 4000 }],
  [['exinc', 'other income'], { type: 'revenue', band: 4800 }],
  [['cogs', 'cost of goods sold'], { type: 'expense', band: 5000 }],
  [['exp', 'expenses', 'expense'], { type: 'expense', band: 6000 }],
  [['exexp', 'other expense', 'other expenses'], { type: 'expense', band: 6800 }],
  [['nonposting', 'non posting'], { type: null, band: 0 }],
]

const TYPE_MAP = new Map(KINDS.flatMap(([writtenAs, kind]) => writtenAs.map((words) => [words, kind])))

/** What a QuickBooks type becomes; undefined for an unknown one. */
export const mapAccountType = (written: string): AccountKind | undefined => TYPE_MAP.get(normalise(written))
