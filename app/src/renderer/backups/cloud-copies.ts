/** The list of backups in the maker's online store, from which each can be restored. */
import type { Answer, Payload } from '../../api'
import { ago, api, deed, type Markup, size, table } from '../frame'
import { askPassphrase } from './passphrase'
import { showRestored } from './restoring'

export type CloudCopy = Answer<'cloud:list'>['backups'][number]

export const cloudCopies = (copies: CloudCopy[], restore: (copy: CloudCopy) => Promise<void>): Markup =>
  table<CloudCopy>({
    label: 'Copies in the cloud',
    rows: copies,
    columns: [
      { head: 'Sent', cell: ({ uploaded }) => ago(uploaded) },
      { head: 'Size', class: 'n', cell: ({ bytes }) => size(bytes) },
      { head: '', class: 'acts', cell: (copy) => deed('cloud:restore', 'Restore', () => restore(copy), 'sm') },
    ],
  })

/** Asks for the passphrase of a backup in the store, and restores it. */
export async function restoreFromCloud(copy: Payload<'cloud:restore'>, note: string): Promise<void> {
  const restored = await askPassphrase({
    title: 'Passphrase for this backup',
    note,
    submit: (secret) => api('cloud:restore', { ...copy, secret }),
    done: () => null,
  })
  await showRestored(restored)
}
