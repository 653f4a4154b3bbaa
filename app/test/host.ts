import type { Host } from '../src/core/host'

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
