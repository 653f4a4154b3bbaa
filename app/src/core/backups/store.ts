/**
 * Backups in the maker's online store. They are encrypted, so the store can tell neither their content nor whose they
 * are.
 */
import { readFile, stat, writeFile } from 'node:fs/promises'
import { shaOfFile } from '../fingerprint'
import { wholeFrom } from '../input'
import type { Books } from '../ledger/books'
import { askService, fetchFromService, type Installation } from '../services/asking'
import { cloudSettings, companyCloudId, newCloudId, requireEndpoint } from '../services/settings'
import { isSealed } from './sealed-header'
import { keepIfOpen } from './settings'

const SERVICE = { service: 'backup service', patienceMs: 120_000 }
const UPLOAD_MAX_BYTES = 90 * 2 ** 20

/**
 * The company's id in the store. Without one, a random id is used just for this question: the store has no backups for
 * it.
 */
const knownAs = (db: Books): string => cloudSettings(db).companyId || newCloudId()

export interface CloudBackups {
  backups: { uploaded: string; bytes: number; key: string }[]
  quota: { objects: number; maxObjects: number; bytes: number }
}

export const listCloudBackups = (db: Books, by: Installation): Promise<CloudBackups> =>
  askService(db, { ...SERVICE, path: '/api/backup/list', query: { company: knownAs(db) } }, by)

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
export async function fetchCloudBackup(db: Books, { key, dest }: { key: string; dest: string }, by: Installation) {
  const { bytes, headers } = await fetchFromService(db, { ...SERVICE, path: '/api/backup/fetch', query: { key } }, by)
  await writeFile(dest, bytes, { flag: 'wx' })
  const stated = headers.get('x-vx-sha256')?.toLowerCase()
  if (stated && stated !== (await shaOfFile(dest))) {
    throw new Error('That backup did not come back intact. The download is damaged, not the backup. Try again.')
  }
  if (!(await isSealed(dest))) throw new Error('What came back is not a Orvane backup.')
}

/** Refuses to go on without the store's address, before anything else is looked at. */
export const requireStore = (db: Books): string => requireEndpoint(db, SERVICE)

export function pruneCloud(db: Books, keep: number, by: Installation): Promise<{ removed: number; kept: number }> {
  requireStore(db)
  const body = { keep: wholeFrom(keep, 'Keep at least one copy.', 1), company: knownAs(db) }
  return askService(db, { ...SERVICE, path: '/api/backup/prune', method: 'POST', body }, by)
}
