/** Classes: parts of the business, such as a branch or a vehicle, by which the books are reported too. */
import { today } from '../dates'
import { nameFrom, textOf } from '../input'
import { type Books, insert, row, rows, update, value } from './books'

export interface ClassRow {
  id: number
  /** Heads a report's column, such as "DALLAS". */
  code: string
  name: string
  /** The class that it rolls up into. */
  parent_id: number | null
  note: string
  archived_at: string | null
  created_at: string
}

export interface Class extends ClassRow {
  parent_code: string | null
  parent_name: string | null
}

export interface ClassListRow extends ClassRow {
  /** How many journal lines carry the class. */
  line_count: number
  /** How many of the classes in the list it sits under. */
  depth: number
}

interface NewClass {
  code: string
  name: string
  parentId?: number | null
  note?: string | null
}

export function createClass(db: Books, { code, name, parentId, note }: NewClass): number {
  const short = readCode(code)
  if (!short) throw new Error('A class needs a short code. It is what heads the column')
  checkCode(short)
  const called = readName(name)
  checkUnused(db, short, null)
  if (parentId != null && !getClass(db, parentId)) throw new Error(`No class ${parentId} to sit under`)
  return insert(db, 'classes', { code: short, name: called, parent_id: parentId ?? null, note: textOf(note).trim() })
}

interface ClassChanges {
  classId: number
  code?: string | null
  name?: string | null
  note?: string | null
}

/** Changes what a class is called. Everything tagged with it follows. */
export function renameClass(db: Books, { classId, code, name, note }: ClassChanges): true {
  const found = existingClass(db, classId)
  const short = code == null ? found.code : readCode(code)
  if (code != null) {
    checkCode(short)
    checkUnused(db, short, found.id)
  }
  update(db, 'classes', found.id, {
    code: short,
    name: readName(name ?? found.name),
    note: textOf(note ?? found.note).trim(),
  })
  return true
}

const readCode = (code: string): string => textOf(code).trim().toUpperCase()

const CODE_OK = /^[A-Z0-9][A-Z0-9 ._:-]*$/

function checkCode(code: string): void {
  if (code.length > 24) throw new Error('A class code has to fit in a column heading: 24 characters')
  if (!CODE_OK.test(code)) {
    throw new Error('A class code can only be letters, numbers, spaces, dots, colons, dashes and underscores')
  }
}

function checkUnused(db: Books, code: string, ownId: number | null): void {
  const other = classByCode(db, code)
  if (other && other.id !== ownId) throw new Error(`There is already a class coded ${code}`)
}

const readName = (name: string): string => nameFrom(name, 'A class needs a name')

export const getClass = (db: Books, id: number): Class | null =>
  row(
    db,
    `SELECT c.*, p.code AS parent_code, p.name AS parent_name
     FROM classes c LEFT JOIN classes p ON p.id = c.parent_id WHERE c.id = ?`,
    id,
  )

export const classByCode = (db: Books, code: string): ClassRow | null =>
  row(db, 'SELECT * FROM classes WHERE code = ?', readCode(code))

export function existingClass(db: Books, id: number): Class {
  const found = getClass(db, id)
  if (!found) throw new Error(`No class ${id}`)
  return found
}

/** A class that can still be put on something: it exists and is not archived. */
export function liveClass(db: Books, id: number): Class {
  const found = existingClass(db, id)
  if (found.archived_at) {
    throw new Error(`${found.code} is archived. Un-archive it before tagging anything new to it.`)
  }
  return found
}

/** Archives a class. What carries it keeps it, and still counts in reports. */
export function archiveClass(db: Books, id: number, on?: string | null): { archived: true; linesKept: number } {
  const found = existingClass(db, id)
  const children =
    value<number>(db, 'SELECT COUNT(*) FROM classes WHERE parent_id = ? AND archived_at IS NULL', found.id) ?? 0
  if (children > 0) {
    const classes = children === 1 ? 'class' : 'classes'
    throw new Error(`${found.code} has ${children} ${classes} under it. Archive those first.`)
  }
  update(db, 'classes', found.id, { archived_at: textOf(on) || today() })
  const linesKept = value<number>(db, 'SELECT COUNT(*) FROM journal_lines WHERE class_id = ?', found.id) ?? 0
  return { archived: true, linesKept }
}

export function unarchiveClass(db: Books, id: number): true {
  update(db, 'classes', existingClass(db, id).id, { archived_at: null })
  return true
}

/** The classes by code, without the archived ones unless they are asked for. */
export function listClasses(db: Books, { includeArchived = false }: { includeArchived?: boolean | null } = {}) {
  const found = rows<Omit<ClassListRow, 'depth'>>(
    db,
    `SELECT c.*, (SELECT COUNT(*) FROM journal_lines WHERE class_id = c.id) AS line_count
     FROM classes c WHERE c.archived_at IS NULL OR ? ORDER BY c.code`,
    includeArchived ? 1 : 0,
  )
  return withDepth(found)
}

/** Adds to each class how many others of the list it sits under. */
export function withDepth<Listed extends ClassRow>(classes: Listed[]): (Listed & { depth: number })[] {
  const byId = new Map(classes.map((each) => [each.id, each]))
  return classes.map((each) => {
    const passed = new Set([each])
    let parent = byId.get(each.parent_id ?? 0)
    // In a file that another program has written to, the parents may form a ring.
    while (parent && !passed.has(parent)) {
      passed.add(parent)
      parent = byId.get(parent.parent_id ?? 0)
    }
    return { ...each, depth: passed.size - 1 }
  })
}

/** The ids of a class and of every class under it, archived ones too. */
export const classFamily = (db: Books, id: number): number[] =>
  rows<{ id: number }>(
    db,
    `WITH RECURSIVE family (id) AS (
       VALUES (?) UNION SELECT c.id FROM family JOIN classes c ON c.parent_id = family.id
     ) SELECT id FROM family`,
    id,
  ).map((member) => member.id)
