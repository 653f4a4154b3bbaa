/** The files that a business keeps beside its books: an interruption must never leave a half-written one. */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import Database from 'better-sqlite3'
import { setBackupKey } from '../../src/core/backups/passphrase'
import { setBackupSettings } from '../../src/core/backups/settings'
import { unsealFile } from '../../src/core/backups/unsealing'
import { copyState } from '../../src/core/closing/accountant/accountants-copy'
import { verifyDocuments } from '../../src/core/documents/verifying'
import { checkCopy } from '../../src/core/folder/backup-check'
import { type Books, value } from '../../src/core/ledger/books'
import { readWorkbook } from '../../src/core/table-files/workbook'
import { anyId, type Chance, FIRST_DAY, LAST_DAY } from '../chance'

const SECRET = 'Nine slow herons, 1 pond'

interface Office {
  ask(name: string, payload?: object): Promise<unknown>
  db: Books
  by: Chance
  folder: string
}

/** Turns on backups to a second folder, `folder`/Stick. Accountant's copies will go to `folder`/Copies. */
export async function plugInStick(db: Books, folder: string): Promise<void> {
  mkdirSync(join(folder, 'Stick'), { recursive: true })
  mkdirSync(join(folder, 'Copies'), { recursive: true })
  await setBackupKey(db, SECRET, { kdf: { N: 1024, r: 8, p: 1 }, allowWeakSettings: true })
  setBackupSettings(db, { externalDir: join(folder, 'Stick'), externalEnabled: true })
}

async function fileReceipt({ ask, db, by }: Office): Promise<void> {
  const targetId = value<number>(db, 'SELECT MAX(id) FROM journal_entries')
  const base64 = Buffer.from(`Receipt ${by.below(1e9)}\n`.repeat(5000)).toString('base64')
  if (targetId) await ask('docs:attachBytes', { targetType: 'entry', targetId, filename: 'Receipt.txt', base64 })
}

async function printInvoice({ ask, db, by }: Office): Promise<void> {
  const id = anyId(db, by, 'invoices', 'issued')
  if (id) await ask('invoices:savePdf', { id })
}

const makeWorkpapers = ({ ask, by }: Office) =>
  ask('workpapers:build', { from: FIRST_DAY, to: by.pick([by.day(), LAST_DAY]) })

/** Encryption is slow, so only some backups use it. */
async function backUp({ ask, by }: Office): Promise<void> {
  await ask('backup:settings', { encrypt: by.below(5) === 0 })
  await ask('company:backup', { secret: SECRET })
}

/** Creates an accountant's copy, and then takes it back. */
async function visitAccountant({ ask, db, by, folder }: Office): Promise<void> {
  const state = copyState(db)
  if (state.side === 'owner' && !state.outstanding) {
    await ask('lock:unlock', { date: null })
    await ask('accountant:export', { dividingDate: by.day(), path: join(folder, 'Copies', `${by.below(1e9)}.orvane`) })
  }
  await ask('accountant:cancel', { unlock: true })
}

export const doPaperwork = (office: Office): Promise<unknown> =>
  office.by.pick([fileReceipt, fileReceipt, printInvoice, makeWorkpapers, backUp, visitAccountant])(office)

/** The files in a company's folder, apart from the books. */
export const papersIn = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(
    (name) => !/(^|[/\\])(\.|company\.orvane)/.test(name) && statSync(join(folder, name)).isFile(),
  )

/**
 * The files that are not what their names say, with the reasons. A file that was found intact once is not checked
 * again.
 */
export async function halfPapers(db: Books, folder: string, found: Set<string>): Promise<string[]> {
  const { missing, altered } = await verifyDocuments(db, dirname(db.name))
  const faults = [...missing, ...altered].map(({ rel_path }) => `${rel_path} is not as it was filed`)
  for (const name of papersIn(folder).filter((name) => !found.has(name))) {
    try {
      await checkPaper(join(folder, name))
      found.add(name)
    } catch (error) {
      faults.push(`${name}: ${(error as Error).message}`)
    }
  }
  return faults
}

/**
 * Fails when a file is incomplete. A copy of the books may have no entries, since it may be from before the first one.
 */
async function checkPaper(path: string): Promise<void> {
  const unpacked = `${path}.unpacked`
  try {
    if (path.endsWith('.xlsx')) readWorkbook(readFileSync(path))
    if (path.endsWith('.pdf') && !/<\/html>\s*$/.test(readFileSync(path, 'utf8'))) throw new Error('The page is cut')
    if (path.endsWith('.gz')) writeFileSync(unpacked, gunzipSync(readFileSync(path)))
    if (path.endsWith('.vxb')) await unsealFile({ source: path, dest: unpacked, secret: SECRET })
    if (/\.(gz|vxb)$/.test(path)) checkCopy(unpacked, 0)
    if (path.endsWith('.orvane')) checkCopy(path, 0)
    if (basename(join(path, '..')) === 'Copies') checkMark(path)
  } finally {
    rmSync(unpacked, { force: true })
  }
}

/** Fails when an accountant's copy lacks its mark: changes from it could never be imported. */
function checkMark(copy: string): void {
  const db = new Database(copy)
  const mark = db.prepare("SELECT 1 FROM meta WHERE key = 'accountant_copy'").get()
  db.close()
  if (!mark) throw new Error('It does not know that it is an accountant’s copy')
}
