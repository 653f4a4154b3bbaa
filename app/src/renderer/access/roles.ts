/** The names of the roles. */

const ROLE_WORDS: Record<string, string> = {
  owner: 'Owner',
  bookkeeper: 'Bookkeeper',
  accountant: 'Accountant',
  sales: 'Sales',
  payroll: 'Payroll',
  readonly: 'Read only',
}

export const roleWord = (role: string): string => ROLE_WORDS[role] ?? role

/** The roles that can be assigned. There is only one owner, so that role is not in the list. */
export const ROLE_LIST = [
  { value: 'bookkeeper', words: 'Bookkeeper: the day-to-day books' },
  { value: 'accountant', words: 'Accountant: reads all, posts adjustments, closes periods' },
  { value: 'sales', words: 'Sales: invoices, quotes and customers' },
  { value: 'payroll', words: 'Payroll: payroll only' },
  { value: 'readonly', words: 'Read only: looks and prints, posts nothing' },
]
