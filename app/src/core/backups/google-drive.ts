/**
 * Keeps backups in a folder of the person's Google Drive. The program can see only files that it has created itself.
 */
import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { wholeFrom } from '../input'
import { GOOGLE } from '../installation/sites'
import { type Books, getMeta } from '../ledger/books'
import { askGoogle, type GoogleAccess } from './google-requests'
import { isSealed } from './sealed-header'
import { keepIfOpen } from './settings'

const FOLDER_NAME = 'Orvane Viziv backups'

/** No time limit, since an upload may take long. If no data flows, the connection breaks by itself. */
const UPLOAD_PATIENCE_MS = 2 ** 31 - 1

/** The id of the program's folder in the Drive. It is created when it does not exist. */
export async function ensureFolder(db: Books, access: GoogleAccess): Promise<string> {
  const known = getMeta(db, 'gdrive_folder_id')
  if (known) {
    const address = `${GOOGLE.files}/${encodeURIComponent(known)}?fields=id,trashed`
    const { ok, status, answer } = await askGoogle(address, {}, access)
    if (ok && answer.id && !answer.trashed) return answer.id
    // A new folder is made only if the old one is really gone. Otherwise the backups would be split between two.
    if (status !== 404 && !answer.trashed) {
      throw new Error(`Google cannot say now where the backup folder is (${status}). Try again in a minute.`)
    }
  }
  const body = JSON.stringify({ name: FOLDER_NAME, mimeType: 'application/vnd.google-apps.folder' })
  const headers = { 'content-type': 'application/json' }
  const { ok, status, answer } = await askGoogle(GOOGLE.files, { method: 'POST', headers, body }, access)
  if (!ok || !answer.id) throw new Error(`Google would not make the backup folder (${status}).`)
  keepIfOpen(db, 'gdrive_folder_id', answer.id)
  return answer.id
}

interface Upload {
  folderId: string
  name: string
  path: string
}

/** Uploads an encrypted backup in pieces. */
export async function uploadEnvelope({ folderId, name, path }: Upload, access: GoogleAccess) {
  if (!(await isSealed(path))) throw new Error('That is not an encrypted Orvane backup, so it was not sent anywhere.')
  const { size } = await stat(path)
  const boundary = `vx${randomBytes(12).toString('hex')}`
  const about = JSON.stringify({ name, ...(folderId && { parents: [folderId] }) })
  const before = Buffer.from(
    `--${boundary}\r\ncontent-type: application/json; charset=UTF-8\r\n\r\n${about}\r\n--${boundary}\r\ncontent-type: application/octet-stream\r\n\r\n`,
  )
  const after = Buffer.from(`\r\n--${boundary}--\r\n`)
  async function* body() {
    yield before
    yield* createReadStream(path)
    yield after
  }
  const request = {
    method: 'POST',
    headers: {
      'content-type': `multipart/related; boundary=${boundary}`,
      'content-length': String(before.length + size + after.length),
    },
    body: body() as unknown as BodyInit,
    duplex: 'half',
    patienceMs: UPLOAD_PATIENCE_MS,
  }
  const address = `${GOOGLE.uploads}?uploadType=multipart&fields=id,name,size`
  const { ok, status, text, answer } = await askGoogle(address, request, access)
  if (!ok) throw new Error(`Google refused the upload (${status})${text && `: ${text.slice(0, 200)}`}.`)
  return { id: answer.id ?? '', name: answer.name ?? name, bytes: Number(answer.size ?? size) }
}

interface DriveBackup {
  id: string
  name: string
  bytes: number
  created: string
}

/** The newest hundred backups. */
export async function listDriveBackups(folderId: string, access: GoogleAccess): Promise<DriveBackup[]> {
  const query = new URLSearchParams({
    q: `'${folderId}' in parents and trashed = false`,
    orderBy: 'createdTime desc',
    fields: 'files(id,name,size,createdTime)',
    pageSize: '100',
  })
  const { ok, status, answer } = await askGoogle(`${GOOGLE.files}?${query}`, {}, access)
  if (!ok) throw new Error(`Google would not list the backups (${status}).`)
  return (answer.files ?? []).map(({ id, name, size, createdTime }) => ({
    id,
    name,
    bytes: Number(size ?? 0),
    created: createdTime,
  }))
}

export async function deleteDriveBackup(
  fileId: string,
  access: GoogleAccess,
): Promise<{ fileId: string; removed: true }> {
  const address = `${GOOGLE.files}/${encodeURIComponent(fileId)}`
  const { ok, status } = await askGoogle(address, { method: 'DELETE' }, access)
  if (!ok && status !== 404) throw new Error(`Google would not remove that file (${status}).`)
  return { fileId, removed: true }
}

/** Deletes all but the newest backups, among the hundred that are listed. */
export async function pruneDrive({ folderId, keep }: { folderId: string; keep: number }, access: GoogleAccess) {
  const count = wholeFrom(keep, 'Keep at least one copy.', 1)
  const backups = await listDriveBackups(folderId, access)
  const old = backups.slice(count)
  for (const { id } of old) await deleteDriveBackup(id, access)
  return { removed: old.length, kept: backups.length - old.length }
}
