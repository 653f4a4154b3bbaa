/** Finds the accountant's copies that have arrived in a folder, each as a single file, and where each is worked on. */
import { type Dirent, existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { COMPANY_FILE } from '../folder/files'
import { isStored } from '../ledger/acting-parts'
import { checkBooksFiles, journalOf } from '../ledger/file-journal'
import { type Cut, readMark } from './accountants-copy'

export interface ArrivedCopy {
  name: string
  file: string
  /** Tells it from every other one, whatever its file is called. */
  token: string
  company: string
  dividingDate: string | null
  note: string
  /** The folder beside it in which it is worked on, once it is. */
  home?: string
}

/**
 * Each copy once, however often it has come. Those that are worked on already are there too, since the file of one may be
 * gone: every client's copy of a year has the same name. Whatever cannot be read is none.
 */
export function accountantCopiesIn(folder: string): ArrivedCopy[] {
  const lying = entriesOf(folder)
  const copies = new Map<string, ArrivedCopy>()
  for (const { name } of lying.filter((entry) => entry.isFile() && isCompanyFile(entry))) {
    const copy = copyIn(join(folder, name), name)
    if (copy && !copies.has(copy.token)) copies.set(copy.token, copy)
  }
  if (!copies.size) return []
  for (const { name } of lying.filter((entry) => entry.isDirectory())) {
    const home = join(folder, name)
    const copy = copyIn(join(home, COMPANY_FILE), `${name}.orvane`)
    if (copy) copies.set(copy.token, { home, ...copy, ...copies.get(copy.token) })
  }
  return [...copies.values()]
}

const isCompanyFile = ({ name }: Dirent): boolean =>
  /[^.].*\.orvane$/i.test(name) && name.toLowerCase() !== COMPANY_FILE

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

/** The copy that a company file is, or null. */
function copyIn(file: string, name: string): ArrivedCopy | null {
  let db: Database.Database | undefined
  try {
    checkBooksFiles(file)
    // Opened for reading only, it would leave two files of its own beside the copy. Closed otherwise, it would take up
    // what lies there in its journal.
    db = new Database(file, { fileMustExist: true, readonly: existsSync(journalOf(file)) })
    if (!isStored(db, 'meta')) return null
    const setting = db.prepare('SELECT value FROM meta WHERE key = ?').pluck()
    const mark = readMark(setting.get('accountant_copy') as string) as Partial<Cut> | null
    if (!mark) return null
    const { token = name, dividingDate = null, note = '' } = mark
    const company = (setting.get('company_name') as string | undefined) ?? name
    return { name, file, token, company, dividingDate, note }
  } catch {
    return null
  } finally {
    db?.close()
  }
}
