/** The commands that the application menu sends to the window. */
export const MENU_COMMANDS = [
  'newCompany',
  'openCompany',
  'backUp',
  'closeBooks',
  'journalEntry',
  'invoice',
  'bill',
  'reconcile',
] as const

export type MenuCommand = (typeof MENU_COMMANDS)[number]
