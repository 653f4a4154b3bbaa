/** What the program's page can reach of the machine: one request channel, and the menu's commands. */

export interface Bridge {
  /**
   * Runs one operation; gives its data, or throws a `BridgeError` with the engine's sentence. Calls with the same mark are
   * one call: another computer does it once.
   */
  call(name: string, payload?: unknown, mark?: string): Promise<unknown>
  /** From then on, runs the handler each time that menu command is given. */
  onMenu(command: MenuCommand, handler: () => void): void
}

export type MenuCommand =
  'newCompany' | 'openCompany' | 'backUp' | 'closeBooks' | 'journalEntry' | 'invoice' | 'bill' | 'reconcile'

/** A refusal or failure, as the page sees it. */
export interface BridgeError extends Error {
  /** Whether the person has to sign in first. */
  needsSignIn: boolean
  /** What somebody else has put into the fields meanwhile, by their names. */
  changed?: Record<string, unknown>
  /** Whether no answer has come from another computer, which may have done it all the same. */
  isUnanswered: boolean
}
