/** Makes a backup: a copy of the books that has been opened and checked before it bears a backup's name. */
import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { type CheckedCopy, entriesIn, verifyBackup } from '../folder/backup-check'
import { vacuumInto } from '../folder/books-copy'
import { makeFolderIn, removeAbandoned, takeFreePlace, takePlace, withScratch } from '../folder/files'
import type { Books } from '../ledger/books'
import { companyCloudId } from '../services/settings'
import { claimExternalDir, freeName, LOCAL_FOLDER, listBackups, localFolder, stamp } from './copies'
import { copyFile, GZ } from './packing'
import { EXT } from './sealed-header'
import { seal } from './sealing'
import { isThere } from './settings'
import { type Manifest, unseal } from './unsealing'

export interface BackupOrder {
  companyDir: string
  companyName: string
  /** The folder outside the company's own; without one, the copy stays beside the books. */
  externalDir?: string | null
  at?: Date
  /** Whether what leaves the company's folder is sealed. */
  encrypt?: boolean
  secret?: string | null
}

export interface BackupReport {
  local: CheckedCopy & { path: string }
  external: ExternalCopy | null
  /** Why there is no copy off this computer, although there should be. */
  externalError?: string
  entries: number
  localCount: number
}

export interface ExternalCopy {
  path: string
  dir: string
  encrypted: boolean
  bytes: number
  uncompressed: number
  entries: number
  chunks?: number
  manifest?: Manifest
}

export async function makeBackup(db: Books, order: BackupOrder): Promise<BackupReport> {
  const { companyDir, at } = order
  if (!companyDir) throw new Error('No company folder.')
  const folder = await makeFolderIn(companyDir, LOCAL_FOLDER)
  await removeAbandoned(folder)

  const entries = await entriesIn(db)
  const local = await withScratch(folder, async (scratch) => {
    await vacuumInto(db, scratch)
    const checked = await verifyBackup(scratch, entries)
    const { path } = freeName(folder, `company-${stamp(at)}`, '.orvane')
    takeFreePlace(scratch, path)
    return { path, ...checked }
  })
  const report = { local, external: null, entries, localCount: (await listBackups(folder)).length }
  if (!order.externalDir) return report
  try {
    return { ...report, external: await copyOffSite(local, order, order.externalDir, companyCloudId(db)) }
  } catch (error) {
    return { ...report, externalError: whyNotOffSite(error as NodeJS.ErrnoException) }
  }
}

/** Puts a copy of the newest backup into the chosen folder, once it has been read back the whole way. */
async function copyOffSite(
  local: BackupReport['local'],
  order: BackupOrder,
  externalDir: string,
  companyId: string,
): Promise<ExternalCopy> {
  if (!(await isThere(externalDir))) throw new Error(NOT_THERE)
  const dir = await claimExternalDir(externalDir, { ...order, companyId })
  await removeAbandoned(dir)

  const path = join(dir, `${basename(local.path)}${order.encrypt ? EXT : GZ}`)
  return withScratch(dir, async (arriving) => {
    const copied = await (order.encrypt ? sealed(local, arriving, order) : packed(local, arriving, order))
    const { size: bytes } = await stat(arriving)
    await takePlace(arriving, path)
    return { path, dir, bytes, ...copied }
  })
}

async function sealed(local: BackupReport['local'], dest: string, order: BackupOrder) {
  const { companyDir, companyName, secret, at = new Date() } = order
  if (!secret) {
    throw new Error(
      'Encrypted off-site backups are switched on but the passphrase was not available, so no copy was sent. The local backup is fine.',
    )
  }
  await sealBackup(local, dest, { companyName, secret, at })
  // Read back within the company's folder: nowhere else may the books lie readable, not even for a moment.
  return withScratch(localFolder(companyDir), async (scratch) => {
    const { chunks, manifest } = await unseal({ source: dest, dest: scratch, secret })
    return { encrypted: true, ...(await readBack(scratch, local)), chunks, manifest }
  })
}

/** Seals a backup together with what whoever opens it is told. */
export function sealBackup(
  { path, entries }: BackupReport['local'],
  dest: string,
  { companyName, secret, at = new Date() }: { companyName: string; secret: string; at?: Date | null },
) {
  const manifest = { company: companyName, entries, taken: (at ?? new Date()).toISOString() }
  return seal({ source: path, dest, secret, manifest })
}

async function packed(local: BackupReport['local'], dest: string, { companyDir }: BackupOrder) {
  await copyFile('pack', local.path, dest)
  return withScratch(localFolder(companyDir), async (scratch) => {
    await copyFile('unpack', dest, scratch)
    return { encrypted: false, ...(await readBack(scratch, local)) }
  })
}

async function readBack(scratch: string, local: BackupReport['local']) {
  const { entries, bytes: uncompressed } = await verifyBackup(scratch, local.entries)
  return { entries, uncompressed }
}

const NOT_THERE = 'That folder is not there right now. Plug in its drive, or choose another folder.'

/** What the machine says of a copy that it could not write, in words. */
function whyNotOffSite({ code = '', message }: NodeJS.ErrnoException): string {
  if (/^(ENOSPC|EDQUOT)$/.test(code)) {
    return 'A disk is full. The copy needs room in that folder, and for a moment beside the books.'
  }
  if (/^(EACCES|EPERM|EROFS)$/.test(code)) return 'That folder is protected, so nothing can be written there.'
  return /^E[A-Z]+$/.test(code) ? NOT_THERE : message
}
