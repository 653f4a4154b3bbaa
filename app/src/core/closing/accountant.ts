/** The accountant's copy: a complete company file that may post only through its dividing date. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { COMPANY_FILE } from '../folder/files'
import { type Books, getMeta } from '../ledger/books'

interface CopyMark {
  dividingDate?: string
  note?: string
}

/** The mark that a copy carries, or null in the owner's own file. */
export const copyMark = (db: Books): CopyMark | null => readMark(getMeta(db, 'accountant_copy'))

function readMark(text: string | null | undefined): CopyMark | null {
  try {
    const mark: unknown = JSON.parse(text ?? 'null')
    return mark && typeof mark === 'object' && !Array.isArray(mark) ? mark : null
  } catch {
    return null
  }
}

export interface ArrivedCopy {
  name: string
  file: string
  dividingDate: string | null
  note: string
}

/** The accountant's copies that lie in a folder as single files. Whatever cannot be read is none. */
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
      .filter((entry) => entry.isFile() && /[^.].*\.orvane$/i.test(entry.name) && entry.name !== COMPANY_FILE)
      .map((entry) => entry.name)
  } catch {
    return []
  }
}

function markIn(file: string): CopyMark | null {
  let db: Database.Database | undefined
  try {
    // Opened for reading only, it would leave two files of its own beside the copy.
    db = new Database(file, { fileMustExist: true })
    return readMark(db.prepare("SELECT value FROM meta WHERE key = 'accountant_copy'").pluck().get() as string)
  } catch {
    return null
  } finally {
    db?.close()
  }
}
