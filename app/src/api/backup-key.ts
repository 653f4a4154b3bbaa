/** The operations of the passphrase that encrypts backups. None of them returns the passphrase that is in use. */
import { freeName } from '../core/backups/copies'
import { checkBackupKey, forgetKey, rememberKey, setBackupKey } from '../core/backups/passphrase'
import { recoverySheetHtml, sheetRefusal } from '../core/backups/recovery-sheet'
import { generateKey, secretStrength } from '../core/backups/secrets'
import { backupSettings } from '../core/backups/settings'
import { replaceFile } from '../core/folder/files'
import { MAKER_SITE } from '../core/installation/sites'
import { getMeta } from '../core/ledger/books'
import { placeOf, secretOr, type WithSecret } from './backups'
import { type Engine, onBooks } from './engine'

interface NewKey {
  secret: string
  /** Whether this computer stores it, so that it need not be typed. */
  remember?: boolean
  /** The person's promise that they have written it down. */
  confirmed?: boolean
}

export const backupKey = {
  'backup:key:status'(engine: Engine) {
    const { hasKey, keySetAt, keyChanges, encrypt } = backupSettings(engine.requireCompany().db)
    // Read, not only looked for: after a move to another computer the stored passphrase cannot be decrypted.
    const remembered = secretOr(engine) !== null
    const canRemember = engine.host.secrets?.available() ?? false
    return { hasKey, keySetAt, keyChanges, encrypt, remembered, canRemember }
  },
  'backup:key:suggest': () => ({ key: generateKey() }),
  'backup:key:strength': onBooks((db, { secret }: { secret: string }) =>
    secretStrength(secret, getMeta(db, 'company_name') ?? ''),
  ),
  'backup:key:check': onBooks(async (db, { secret }: { secret: string }) => ({
    matches: await checkBackupKey(db, secret),
  })),

  async 'backup:key:set'({ host, requireCompany }: Engine, { secret, remember = false, confirmed }: NewKey) {
    const { db } = requireCompany()
    if (confirmed !== true) {
      throw new Error(
        'Write the passphrase down somewhere that is not this computer first, and tick the box. Nobody can recover an encrypted backup without it, not even us.',
      )
    }
    const recorded = await setBackupKey(db, secret)
    if (remember) rememberKey(db, secret, host.secrets)
    return { ...recorded, remembered: remember }
  },
  'backup:key:forget': onBooks((db) => {
    forgetKey(db)
    return { remembered: false }
  }),

  /** Saves a page with the passphrase as a PDF, but in no folder that holds the backups which it opens. */
  async 'backup:key:sheet'(engine: Engine, typed: WithSecret) {
    const company = engine.requireCompany()
    const secret = secretOr(engine, typed.secret)
    if (!secret) {
      throw new Error('There is no passphrase to print. Set one, or type it in, and a sheet can be made from it.')
    }
    const { externalDir, keySetAt } = backupSettings(company.db)
    const { companyDir, companyName } = placeOf(company)
    const name = getMeta(company.db, 'company_name')?.replace(/[\\/:*?<>|"]/g, '') || 'books'
    const folder = await engine.host.chooseFolder({
      title: 'Where should the recovery sheet go?',
      buttonLabel: 'Save it here',
    })
    if (!folder) return { saved: false as const }
    const refusal = sheetRefusal(folder, { companyDir, externalDir })
    if (refusal) throw new Error(refusal)

    const sheet = recoverySheetHtml({ secret, companyName, setOn: keySetAt.slice(0, 10), site: MAKER_SITE })
    // The sheet of an earlier passphrase stays: older backups open with nothing else.
    const { path } = freeName(folder, `Backup passphrase for ${name}`, '.pdf')
    await replaceFile(path, await engine.host.renderPdf(sheet))
    engine.host.reveal(path)
    return { saved: true as const, path }
  },
}
