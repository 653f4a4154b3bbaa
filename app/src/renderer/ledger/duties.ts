/** The names of the purposes that the program uses accounts for. */
import type { AccountType } from '../../core/ledger/accounts'
import type { Purpose } from '../../core/ledger/seed-coa'

/**
 * In the order in which they are shown. The accounts for customers' and vendors' debts cannot be changed, so they are
 * left out.
 */
export const DUTIES: Record<Exclude<Purpose, 'receivables' | 'payables'>, string> = {
  bank: 'Money paid in and out',
  inventory: 'Goods in stock',
  equipment: 'Things you own for years',
  accumulatedDepreciation: 'What those have worn out so far',
  salesTax: 'Sales tax you hold',
  payrollLiabilities: 'Payroll tax you hold',
  capital: 'Opening balances',
  retainedEarnings: 'Profits of earlier years',
  sales: 'Sales',
  services: 'Hours you bill',
  otherIncome: 'Gains, losses and interest',
  costOfSales: 'Cost of what you sold',
  subcontractors: 'Subcontractors',
  bankCharges: 'Card fees',
  badDebts: 'Invoices that are never paid',
  wages: 'Wages',
  payrollTaxes: 'Your payroll taxes',
  depreciation: 'Depreciation',
}

export type Assignable = keyof typeof DUTIES

/** The purposes that an account of each type can have. */
export const ASSIGNABLE: Record<AccountType, Assignable[]> = {
  asset: ['bank', 'inventory', 'equipment', 'accumulatedDepreciation'],
  liability: ['salesTax', 'payrollLiabilities'],
  equity: ['capital', 'retainedEarnings'],
  revenue: ['sales', 'services', 'otherIncome'],
  expense: ['costOfSales', 'subcontractors', 'bankCharges', 'badDebts', 'wages', 'payrollTaxes', 'depreciation'],
}
