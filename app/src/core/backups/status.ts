/** Tells which backups a company has, and whether they are safe from what happens to this computer. */
import { join } from 'node:path'
import type { Books } from '../ledger/books'
import { sumOf } from '../ledger/money'
import {
  APP_FOLDER,
  type BackupEntry,
  externalCompanyDir,
  listBackups,
  localFolder,
  safeFolderName,
  type WhoseCopies,
} from './copies'
import { type BackupSettings, backupSettings, isThere } from './settings'

interface Copies {
  count: number
  bytes: number
  latest: BackupEntry | null
}

const summedUp = (backups: BackupEntry[]): Copies => ({
  count: backups.length,
  bytes: sumOf(backups, ({ bytes }) => bytes),
  latest: backups[0] ?? null,
})

interface BackupStatus {
  settings: BackupSettings
  companyFolderName: string
  local: Copies
  /** `reachable` is null while copies to this folder are switched off. */
  external: Copies & { reachable: boolean | null; dir: string }
  offThisComputer: boolean
  offSiteEncrypted: boolean
  offSiteUnencrypted: number
}

/**
 * Counts the backups in both folders. Whether they are encrypted is read from the files, since older ones may differ
 * from the present setting.
 */
export async function backupStatus(
  db: Books,
  { companyDir, ...company }: WhoseCopies & { companyDir: string },
): Promise<BackupStatus> {
  const settings = backupSettings(db)
  const isUsed = settings.externalEnabled && settings.externalDir !== ''
  const [local, found] = await Promise.all([
    listBackups(localFolder(companyDir)),
    isUsed ? copiesThere(settings.externalDir, company) : null,
  ])
  const external = found?.copies ?? []
  const usualDir =
    settings.externalDir && join(settings.externalDir, APP_FOLDER, safeFolderName(company.companyName), 'backups')
  const plain = external.filter(({ encrypted }) => !encrypted)
  return {
    settings,
    companyFolderName: safeFolderName(company.companyName),
    local: summedUp(local),
    external: { ...summedUp(external), reachable: isUsed ? found !== null : null, dir: found?.dir ?? usualDir },
    offThisComputer: external.length > 0,
    offSiteEncrypted: external.length > 0 && plain.length === 0,
    offSiteUnencrypted: plain.length,
  }
}

const PATIENCE_MS = 2000

interface CopiesThere {
  dir: string
  copies: BackupEntry[]
}

const asked = new Map<string, Promise<CopiesThere | null>>()

/**
 * The backups in the chosen folder; null when it does not answer within two seconds. A sleeping network drive may take
 * half a minute, and several questions at once would hold up all other files, so only one is asked at a time.
 */
function copiesThere(externalDir: string, company: WhoseCopies): Promise<CopiesThere | null> {
  const question = JSON.stringify([externalDir, company.companyName, company.companyId])
  const list = async () => {
    if (!(await isThere(externalDir))) return null
    const dir = await externalCompanyDir(externalDir, company)
    return { dir, copies: await listBackups(dir) }
  }
  const listing = asked.get(question) ?? list().finally(() => asked.delete(question))
  asked.set(question, listing)
  return new Promise((resolve, reject) => {
    const giveUp = setTimeout(resolve, PATIENCE_MS, null)
    listing.then(resolve, reject).finally(() => clearTimeout(giveUp))
  })
}
