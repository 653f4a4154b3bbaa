/** The commands that the application menu sends to the window. */
export type MenuCommand =
  'newCompany' | 'openCompany' | 'backUp' | 'closeBooks' | 'journalEntry' | 'invoice' | 'bill' | 'reconcile'
