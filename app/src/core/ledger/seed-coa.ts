/** The chart of accounts that a new company starts with. */
import type { NewAccount } from './accounts'

export const DEFAULT_COA: NewAccount[] = [
  { code: '1000', name: 'Cash in Bank', type: 'asset', cashLike: true },
  { code: '1010', name: 'Petty Cash', type: 'asset', cashLike: true },
  { code: '1200', name: 'Accounts Receivable', type: 'asset' },
  { code: '1300', name: 'Inventory', type: 'asset' },
  { code: '1400', name: 'Prepaid Expenses', type: 'asset' },
  { code: '1500', name: 'Equipment', type: 'asset' },
  { code: '1510', name: 'Accumulated Depreciation', type: 'asset' },
  { code: '2000', name: 'Accounts Payable', type: 'liability' },
  { code: '2100', name: 'Credit Card Payable', type: 'liability' },
  { code: '2200', name: 'Sales Tax Payable', type: 'liability' },
  { code: '2300', name: 'Payroll Liabilities', type: 'liability' },
  { code: '2700', name: 'Loans Payable', type: 'liability' },
  { code: '3000', name: "Owner's Capital", type: 'equity' },
  { code: '3100', name: "Owner's Draw", type: 'equity' },
  { code: '3900', name: 'Retained Earnings', type: 'equity' },
  { code: '4000', name: 'Sales', type: 'revenue' },
  { code: '4100', name: 'Service Income', type: 'revenue' },
  { code: '4900', name: 'Other Income', type: 'revenue' },
  { code: '5000', name: 'Cost of Goods Sold', type: 'expense' },
  { code: '5100', name: 'Subcontractors', type: 'expense' },
  { code: '6000', name: 'Advertising', type: 'expense' },
  { code: '6100', name: 'Bank Charges', type: 'expense' },
  { code: '6200', name: 'Dues and Subscriptions', type: 'expense' },
  { code: '6300', name: 'Insurance', type: 'expense' },
  { code: '6400', name: 'Office Expenses', type: 'expense' },
  { code: '6450', name: 'Bad Debts', type: 'expense' },
  { code: '6500', name: 'Professional Fees', type: 'expense' },
  { code: '6600', name: 'Rent', type: 'expense' },
  { code: '6700', name: 'Repairs and Maintenance', type: 'expense' },
  { code: '6800', name: 'Payroll Expenses', type: 'expense' },
  { code: '6810', name: 'Wages and Salaries', type: 'expense' },
  { code: '6820', name: 'Employer Payroll Taxes', type: 'expense' },
  { code: '6850', name: 'Depreciation', type: 'expense' },
  { code: '6900', name: 'Telephone and Internet', type: 'expense' },
  { code: '6950', name: 'Travel and Meals', type: 'expense' },
  { code: '6990', name: 'Utilities', type: 'expense' },
]

/** How tills are called. Nothing else tells them from bank accounts whose statements come on paper. */
export const TILL = /\b(petty|tills?\b|drawer|cash (register|box)|on hand)/i

/**
 * The purposes for which the program itself needs accounts, each with the number of its account in this chart. Which
 * account a company has for a purpose is asked of `own-accounts.ts`.
 */
export const USUAL = {
  bank: '1000',
  receivables: '1200',
  inventory: '1300',
  equipment: '1500',
  accumulatedDepreciation: '1510',
  payables: '2000',
  salesTax: '2200',
  payrollLiabilities: '2300',
  capital: '3000',
  retainedEarnings: '3900',
  sales: '4000',
  services: '4100',
  otherIncome: '4900',
  costOfSales: '5000',
  subcontractors: '5100',
  bankCharges: '6100',
  badDebts: '6450',
  wages: '6810',
  payrollTaxes: '6820',
  depreciation: '6850',
}

export type Purpose = keyof typeof USUAL

/** What is paid ahead of its bill is no cost before that. */
export const PREPAID = { code: '1400', name: 'Prepaid Expenses', type: 'asset' } satisfies NewAccount

/** The accounts that no new company has yet: each is made when the program first needs it. */
export const MADE_LATER = {
  undeposited: { code: '1100', name: 'Undeposited Funds', type: 'asset' },
  cardClearing: { code: '1150', name: 'Card settlements in transit', type: 'asset' },
} satisfies Record<string, NewAccount>

/** What an account may do for the program. */
export type Duty = Purpose | keyof typeof MADE_LATER

/** The account that does something in a company with the usual chart. */
export const usualAccount = (duty: Duty): NewAccount =>
  duty in MADE_LATER
    ? MADE_LATER[duty as keyof typeof MADE_LATER]
    : (DEFAULT_COA.find(({ code }) => code === USUAL[duty as Purpose]) as NewAccount)
