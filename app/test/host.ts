import type { Host, SecretStore } from '../src/core/host'

/** A machine on which nobody chooses, opens or prints anything, but for what a test gives it. */
export const hostWith = (services: Partial<Host> = {}): Host => ({
  version: '2.1.5',
  chooseFolder: async () => null,
  chooseFiles: async () => null,
  reveal: () => {},
  showInFolder: () => {},
  renderPdf: async () => new Uint8Array(),
  ...services,
})

/** A store that only turns secrets round, for computers that have none of their own. */
export const SECRETS: SecretStore = {
  available: () => true,
  encrypt: (text) => Buffer.from([...text].reverse().join('')).toString('base64'),
  decrypt: (wrapped) => [...Buffer.from(wrapped, 'base64').toString()].reverse().join(''),
}
