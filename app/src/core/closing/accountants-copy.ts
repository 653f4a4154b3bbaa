/**
 * The accountant's copy: a complete company file, cut at a dividing date. From then on the owner posts after that date
 * and the accountant through it, so what was posted in the one can simply be added to the other.
 */
import { parsed } from '../input'
import { type Books, getMeta, setMeta, transact, value } from '../ledger/books'
import { getLockDate, getPostCeiling, unlockThrough } from '../ledger/open-period'

/** How one copy was cut, as both files remember it. */
export interface Cut {
  dividingDate: string
  /** In UTC. */
  createdAt: string
  /** Ties what comes back to the file that the copy was cut from. */
  token: string
  note?: string
  /** The last entry that both files have. */
  highWater?: number
}

/** What the owner's file remembers of the copy that is out. */
export interface CopyOut extends Cut {
  path?: string
  /** The changes that came back from it. */
  imported?: string[]
}

/** The mark that a copy carries, or null in the owner's own file. */
export const copyMark = (db: Books): Cut | null => readMark(getMeta(db, 'accountant_copy'))

export const copyOut = (db: Books): CopyOut | null => readMark(getMeta(db, 'accountant_out'))

/** What is no record counts as none. */
export function readMark<Mark extends Cut>(text: string | null): Mark | null {
  const mark = parsed(text ?? '')
  return mark && typeof mark === 'object' && !Array.isArray(mark) ? (mark as Mark) : null
}

type Stated = Pick<Cut, 'dividingDate' | 'createdAt' | 'token'> & { note: string }

export type CopyState =
  | (Stated & { side: 'accountant'; entriesPosted: number; ceiling: string | null })
  | (Stated & {
      side: 'owner'
      outstanding: true
      path: string | null
      lock: string | null
      importedChangeIds: string[]
    })
  | { side: 'owner'; outstanding: false }

/** Whether this is a copy, or has one out. */
export function copyState(db: Books): CopyState {
  const copy = copyMark(db)
  if (copy) {
    const posted = value<number>(db, 'SELECT COUNT(*) FROM journal_entries WHERE id > ?', copy.highWater ?? 0)
    return { side: 'accountant', ...stated(copy), entriesPosted: posted ?? 0, ceiling: getPostCeiling(db) }
  }
  const out = copyOut(db)
  if (!out) return { side: 'owner', outstanding: false }
  const { path = null, imported } = out
  const importedChangeIds = Array.isArray(imported) ? imported : []
  return { side: 'owner', outstanding: true, ...stated(out), path, lock: getLockDate(db), importedChangeIds }
}

const stated = ({ dividingDate, createdAt, token, note = '' }: Cut): Stated => ({
  dividingDate,
  createdAt,
  token,
  note,
})

/** Gives up the copy that is out. The books stay closed through its dividing date unless they are to be unlocked. */
export function cancelCopy(db: Books, { unlock = false }: { unlock?: boolean | null } = {}) {
  const out = copyOut(db)
  if (!out) throw new Error("No accountant's copy is out")
  transact(db, () => {
    setMeta(db, 'accountant_out', null)
    if (unlock) unlockThrough(db, null)
  })
  return {
    cancelled: true,
    dividingDate: out.dividingDate,
    lock: getLockDate(db),
    note: 'Changes from that copy can no longer be imported. The copy itself is still a readable set of books.',
  }
}
