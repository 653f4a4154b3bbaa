/** What the program's page can reach of the machine: one request channel, and the menu's commands. */

export interface Bridge {
  /** Runs one operation; gives its data, or throws a `BridgeError` with the engine's sentence. */
  call(name: string, payload?: unknown): Promise<unknown>
  /** From then on, runs the handler each time that menu command is given. */
  onMenu(command: MenuCommand, handler: () => void): void
}

export type MenuCommand =
  'newCompany' | 'openCompany' | 'backUp' | 'closeBooks' | 'journalEntry' | 'invoice' | 'bill' | 'reconcile'

/** A refusal or failure, as the page sees it. */
export interface BridgeError extends Error {
  /** Whether the person has to sign in first. */
  needsSignIn: boolean
}
