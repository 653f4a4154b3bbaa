/** The roles of people, in words. */

const ROLE_WORDS: Record<string, string> = {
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
