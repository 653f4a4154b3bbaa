/** What the engine asks of the machine. The program's desktop layer gives all of it; a test gives what it needs. */
export interface Host {
  /** The program's version, such as "2.1.5". */
  version: string
  /** The installation's settings folder. Without one, nothing is kept for the installation. */
  configDir?: string
  /** Asks for one folder; null when the person cancels. */
  chooseFolder(question: FolderQuestion): Promise<string | null>
  /** Asks for one or more files; null when the person cancels. */
  chooseFiles(question: FilesQuestion): Promise<string[] | null>
  /** Opens a file or folder with its default program. Nobody waits for it. */
  reveal(path: string): void
  /** Shows a file selected in its folder. Nobody waits for it. */
  showInFolder(path: string): void
  /** Is told of a file that was made and is not opened: whoever asked for it may sit at another computer. */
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
  /** Proves this installation to the maker's services. Empty until they exist. */
  serviceCredential?: string
}

export interface FolderQuestion {
  title: string
  buttonLabel: string
  /** Whether the dialog also lets the person make a new folder. */
  createDirectory?: boolean
  /** The folder that the dialog begins in; the person's own when nobody says. */
  startIn?: string
}

export interface FilesQuestion {
  title: string
  /** What the dialog calls the files that have one of the endings. */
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

/** A secret in a row of its own table. Where the computer keeps none, it stands there as it is: it has to work again. */
export interface KeptSecret {
  secret: string
  secret_wrapped: string | null
}

export const keptSecret = (secret: string, secrets?: SecretStore): KeptSecret =>
  secrets?.available() ? { secret: '', secret_wrapped: secrets.encrypt(secret) } : { secret, secret_wrapped: null }

/** Null on a computer that cannot read it. */
export const secretIn = ({ secret, secret_wrapped }: KeptSecret, secrets?: SecretStore): string | null =>
  secret_wrapped === null ? secret : unwrapped(secret_wrapped, secrets)

/** A secret as it was before it was wrapped; null when there is none, or another person or machine has wrapped it. */
export function unwrapped(wrapped: string | null, secrets?: SecretStore): string | null {
  try {
    return wrapped && secrets?.available() ? secrets.decrypt(wrapped) : null
  } catch {
    return null
  }
}
