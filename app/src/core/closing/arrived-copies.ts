/** Finds the accountant's copies that have arrived in a folder, each as a single file. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { COMPANY_FILE } from '../folder/files'
import { isStored } from '../ledger/acting-parts'
import { checkBooksFiles } from '../ledger/file-journal'
import { type Cut, readMark } from './accountants-copy'

export interface ArrivedCopy {
  name: string
  file: string
  dividingDate: string | null
  note: string
}

/** Whatever cannot be read is no copy. */
export function accountantCopiesIn(folder: string): ArrivedCopy[] {
  return companyFilesIn(folder).flatMap((name) => {
    const file = join(folder, name)
    const mark = markIn(file)
    return mark ? [{ name, file, dividingDate: mark.dividingDate ?? null, note: mark.note ?? '' }] : []
  })
}

function companyFilesIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isFile() && /[^.].*\.orvane$/i.test(entry.name))
      .map((entry) => entry.name)
      .filter((name) => name.toLowerCase() !== COMPANY_FILE)
  } catch {
    return []
  }
}

function markIn(file: string): Partial<Cut> | null {
  let db: Database.Database | undefined
  try {
    checkBooksFiles(file)
    // Opened for reading only, it would leave two files of its own beside the copy.
    db = new Database(file, { fileMustExist: true })
    if (!isStored(db, 'meta')) return null
    return readMark(db.prepare("SELECT value FROM meta WHERE key = 'accountant_copy'").pluck().get() as string)
  } catch {
    return null
  } finally {
    db?.close()
  }
}
