/**
 * Backups in the maker's online store. They are encrypted, so the store can tell neither their content nor whose they
 * are.
 */
import { readFile, stat, writeFile } from 'node:fs/promises'
import { shaOfFile } from '../fingerprint'
import { textOf, wholeFrom } from '../input'
import type { Books } from '../ledger/books'
import { askService, askServiceAt, fetchFromServiceAt, type Installation } from '../services/asking'
import { cloudSettings, companyCloudId, newCloudId, requireEndpoint, serviceAddressFrom } from '../services/settings'
import { isSealed } from './sealed-header'
import { keepIfOpen } from './settings'

const SERVICE = { service: 'backup service', patienceMs: 120_000 }
const UPLOAD_MAX_BYTES = 90 * 2 ** 20

/** What a company's backups in the store are found by. */
export interface StorePlace {
  /** The service's address. */
  endpoint: string
  /** The company's id in the store. */
  companyId: string
}

/**
 * Where these books are backed up. Refuses where no address is set. Without an id, a random one is used just for this
 * question: the store has no backups for it.
 */
export const placeInStore = (db: Books): StorePlace => ({
  endpoint: requireEndpoint(db, SERVICE),
  companyId: cloudSettings(db).companyId || newCloudId(),
})

/** The place as somebody types it from the address sheet. */
export type TypedPlace = { [Line in keyof StorePlace]?: string | null }

export function placeFrom({ endpoint, companyId }: TypedPlace): StorePlace {
  const place = { endpoint: serviceAddressFrom(textOf(endpoint)), companyId: textOf(companyId).trim().toLowerCase() }
  if (place.endpoint && place.companyId) return place
  throw new Error("Type the service's address and the company's id, as they are on the address sheet.")
}

export interface CloudBackups {
  backups: { uploaded: string; bytes: number; key: string }[]
  quota: { objects: number; maxObjects: number; bytes: number }
}

export const listCloudBackups = ({ endpoint, companyId }: StorePlace, by: Installation): Promise<CloudBackups> =>
  askServiceAt(endpoint, { ...SERVICE, path: '/api/backup/list', query: { company: companyId } }, by)

/** Uploads an encrypted backup. Any other file is refused before the service is asked. */
export async function uploadBackup(db: Books, path: string, by: Installation): Promise<{ bytes: number }> {
  if (!(await isSealed(path))) {
    throw new Error(
      'Refusing to upload: that file is not an encrypted Orvane backup. Nothing unencrypted is ever sent.',
    )
  }
  const { size } = await stat(path)
  if (size > UPLOAD_MAX_BYTES) {
    throw new Error(`That backup is ${Math.round(size / 2 ** 20)} MB, which is more than the service takes.`)
  }
  const headers = { 'x-vx-company': companyCloudId(db), 'x-vx-sha256': await shaOfFile(path) }
  const body = await readFile(path)
  return askService(db, { ...SERVICE, path: '/api/backup/upload', method: 'POST', headers, body }, by)
}

/** Uploads a backup if the store is switched on, and saves the time; otherwise returns null. */
export async function sendToCloud(db: Books, path: string, by: Installation) {
  const { enabled, endpoint } = cloudSettings(db)
  if (!enabled) return null
  if (!endpoint) throw new Error('Cloud copies are switched on but no service address is set.')
  const sent = await uploadBackup(db, path, by)
  keepIfOpen(db, 'cloud_last_upload', new Date().toISOString())
  return { ...sent, endpoint }
}

/** Downloads a backup into a file. The caller removes that file, even if this fails. */
export async function fetchCloudBackup(
  { endpoint }: StorePlace,
  { key, dest }: { key: string; dest: string },
  by: Installation,
): Promise<void> {
  const request = { ...SERVICE, path: '/api/backup/fetch', query: { key } }
  const { bytes, headers } = await fetchFromServiceAt(endpoint, request, by)
  await writeFile(dest, bytes, { flag: 'wx' })
  const stated = headers.get('x-vx-sha256')?.toLowerCase()
  if (stated && stated !== (await shaOfFile(dest))) {
    throw new Error('That backup did not come back intact. The download is damaged, not the backup. Try again.')
  }
  if (!(await isSealed(dest))) throw new Error('What came back is not a Orvane backup.')
}

export async function pruneCloud(
  { endpoint, companyId }: StorePlace,
  keep: number,
  by: Installation,
): Promise<{ removed: number; kept: number }> {
  const body = { keep: wholeFrom(keep, 'Keep at least one copy.', 1), company: companyId }
  return askServiceAt(endpoint, { ...SERVICE, path: '/api/backup/prune', method: 'POST', body }, by)
}
