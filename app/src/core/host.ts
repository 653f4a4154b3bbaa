/**
 * What the engine needs from the machine, such as dialogs and PDF pages. `desktop` provides all of it; a test only what
 * it needs.
 */
export interface Host {
  /** The program's version, such as "2.1.5". */
  version: string
  /** The installation's settings folder. Without one, nothing is kept for the installation. */
  configDir?: string
  /** Asks for one folder; null when the person cancels. */
  chooseFolder(question: FolderQuestion): Promise<string | null>
  /** Asks for one or more files; null when the person cancels. */
  chooseFiles(question: FilesQuestion): Promise<string[] | null>
  /** Opens a file or folder with its default program. Nothing waits for that. */
  reveal(path: string): void
  /** Shows a file selected in its folder. Nothing waits for that. */
  showInFolder(path: string): void
  /**
   * Is told of each file that was made but not opened, so that it can be sent to whoever asked from another computer.
   */
  made?(path: string): void
  /** Hands an https address of a known service to the person's own browser. */
  openExternal?(address: string): Promise<void>
  secrets?: SecretStore
  /** Prints a complete HTML page to PDF: Letter paper, backgrounds, no margins. */
  renderPdf(html: string): Promise<Uint8Array>
  /** Every settings file that Claude Desktop may keep on this machine. */
  claudeConfigPaths?(): string[]
  homeDir?: string
  appDataDir?: string
  localAppDataDir?: string
  fetch?: typeof fetch
  /** Proves this installation to the maker's services. Empty until there are such credentials. */
  serviceCredential?: string
}

export interface FolderQuestion {
  title: string
  buttonLabel: string
  /** Whether the dialog also lets the person make a new folder. */
  createDirectory?: boolean
  /** The folder in which the dialog begins; by default the person's own. */
  startIn?: string
}

export interface FilesQuestion {
  title: string
  /** The dialog's name for files with these extensions, such as "Bank statements". */
  kind: string
  /** Endings without dots, such as "pdf". */
  extensions: string[]
}

/** The operating system's own store for short secrets. `encrypt` gives base64 text that only `decrypt` can read. */
export interface SecretStore {
  available(): boolean
  encrypt(text: string): string
  decrypt(wrapped: string): string
}

/** A secret as a table stores it: encrypted, or plain on a computer that has no store for secrets. */
export interface KeptSecret {
  secret: string
  secret_wrapped: string | null
}

export const keptSecret = (secret: string, secrets?: SecretStore): KeptSecret =>
  secrets?.available() ? { secret: '', secret_wrapped: secrets.encrypt(secret) } : { secret, secret_wrapped: null }

/** The secret that a row holds; null when this computer cannot decrypt it. */
export const secretIn = ({ secret, secret_wrapped }: KeptSecret, secrets?: SecretStore): string | null =>
  secret_wrapped === null ? secret : unwrapped(secret_wrapped, secrets)

/** Decrypts a secret; null when there is none, or when it was encrypted by another person or machine. */
export function unwrapped(wrapped: string | null, secrets?: SecretStore): string | null {
  try {
    return wrapped && secrets?.available() ? secrets.decrypt(wrapped) : null
  } catch {
    return null
  }
}
