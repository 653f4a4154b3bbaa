/** What the engine needs of the computer that it runs on, for tests. */
import type { Host, SecretStore } from '../src/core/host'

/**
 * A host without a desktop: its dialogs return nothing, and nothing is opened or printed. A test can replace any part.
 */
export const hostWith = (services: Partial<Host> = {}): Host => ({
  version: '2.1.5',
  chooseFolder: async () => null,
  chooseFiles: async () => null,
  reveal: () => {},
  showInFolder: () => {},
  renderPdf: async () => new Uint8Array(),
  ...services,
})

/** A simple store for secrets, which only reverses the text. */
export const SECRETS: SecretStore = {
  available: () => true,
  encrypt: (text) => Buffer.from([...text].reverse().join('')).toString('base64'),
  decrypt: (wrapped) => [...Buffer.from(wrapped, 'base64').toString()].reverse().join(''),
}
