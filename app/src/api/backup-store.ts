/** The operations of the copies that the maker's backup store keeps. */

import { dirname } from 'node:path'
import { localFolder } from '../core/backups/copies'
import { restoreToFile } from '../core/backups/restoring'
import { EXT } from '../core/backups/sealed-header'
import { seal } from '../core/backups/sealing'
import { backupSettings } from '../core/backups/settings'
import { fetchCloudBackup, listCloudBackups, pruneCloud, sendToCloud } from '../core/backups/store'
import { withScratch } from '../core/folder/files'
import { cloudSettings } from '../core/services/settings'
import { backups, placeOf, restoreInto, secretOr, type WithSecret } from './backups'
import { type Engine, onBooks } from './engine'

export const backupStore = {
  'cloud:status': onBooks((db) => {
    const { companyId, ...settings } = cloudSettings(db)
    return { ...settings, companyId: companyId || null, configured: Boolean(settings.endpoint) }
  }),
  'cloud:list': (engine: Engine) => listCloudBackups(engine.requireCompany().db, engine),
  'cloud:prune': (engine: Engine, { keep = 30 }: { keep?: number }) =>
    pruneCloud(engine.requireCompany().db, keep, engine),

  /** Makes a backup like any other, and sends it on when copies go to the store. */
  async 'cloud:send'(engine: Engine, typed: WithSecret) {
    const company = engine.requireCompany()
    const { db } = company
    if (!backupSettings(db).encrypt) throw new Error('Set a backup passphrase first. Only encrypted backups are sent.')
    const secret = secretOr(engine, typed.secret)
    if (!secret) throw new Error('The backup passphrase is needed to send a copy.')
    const report = await backups['company:backup'](engine, { secret })
    if (!cloudSettings(db).enabled) return { ...report, cloud: null }
    if (report.external?.encrypted) return { ...report, cloud: await sendToCloud(db, report.external.path, engine) }

    const { companyDir, companyName } = placeOf(company)
    const manifest = { company: companyName, entries: report.entries, taken: new Date().toISOString() }
    return withScratch(localFolder(companyDir), async (dest) => {
      await seal({ source: report.local.path, dest, secret, manifest })
      return { ...report, cloud: await sendToCloud(db, dest, engine) }
    })
  },

  async 'cloud:restore'(engine: Engine, { key, secret }: WithSecret & { key: string }) {
    const { db } = engine.requireCompany()
    if (!cloudSettings(db).endpoint) throw new Error('No backup service address is set.')
    return restoreInto(engine, (dest) =>
      withScratch(
        dirname(dest),
        async (fetched) => {
          await fetchCloudBackup(db, { key, dest: fetched }, engine)
          return restoreToFile(fetched, dest, secretOr(engine, secret))
        },
        EXT,
      ),
    )
  },
}
