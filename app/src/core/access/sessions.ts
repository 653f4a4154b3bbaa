/**
 * Signs people in and out. The token of a session is given out once, and the books keep only its hash. A company file
 * may come from anybody, so a session is valid only on the computer where it began.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import type { Passage } from '../allowed-here'
import { now } from '../dates'
import { shaOfText } from '../fingerprint'
import { textOf } from '../input'
import { type Books, change, insert, row, rows, transact, update, value } from '../ledger/books'
import { checkPassword, NOBODYS_HASH } from './passwords'

export interface SignedInUser {
  id: number
  username: string
  display: string
  role: string
}

interface SignIn {
  username: string
  password: string
  /** The name of the computer. */
  device?: string | null
}

const DEVICE_NAME_MAX = 64
const TOKEN_MIN = 32

/** A session in the books, by the hash of its token, as a passage that is allowed where it began. */
const passageOf = (hash: string): Passage => ({ about: 'Somebody who is signed in', terms: ['session', hash] })

/** Sessions that were not used for this long are no longer listed, and a sweep deletes them. */
const STALE_MINUTES = 15

export async function signIn(db: Books, { username, password, device }: SignIn) {
  const name = textOf(username).trim()
  const hash = value<string>(db, 'SELECT password FROM users WHERE username = ?', name)
  const matches = await checkPassword(textOf(password), hash ?? NOBODYS_HASH)
  // Reads the person only now: the password may have been changed while it was being checked.
  const person = row<SignedInUser & { disabled: 0 | 1 }>(
    db,
    'SELECT id, username, display, role, disabled FROM users WHERE username = ? AND password = ?',
    name,
    hash,
  )
  if (!person || !matches) throw new Error('That username and password do not match.')
  const { disabled, ...user } = person
  if (disabled) throw new Error('That account has been switched off. Ask the owner.')

  const token = randomUUID() + randomBytes(16).toString('hex')
  const session = shaOfText(token)
  const label = textOf(device).slice(0, DEVICE_NAME_MAX)
  transact(db, () => {
    insert(db, 'sessions', { token: session, user_id: person.id, device: label })
    update(db, 'users', person.id, { last_seen: now() })
  })
  db.allowed.allow(passageOf(session))
  return { token, user }
}

/** The person who belongs to a session; null when there is none. */
export function whoIs(db: Books, token?: string | null): (SignedInUser & { disabled: boolean }) | null {
  if (typeof token !== 'string' || token.length < TOKEN_MIN) return null
  const session = shaOfText(token)
  const found = row<SignedInUser & { disabled: 0 | 1; seenNow: 0 | 1 }>(
    db,
    `SELECT u.id, u.username, u.display, u.role, u.disabled, s.last_seen = datetime('now') AS seenNow
     FROM sessions s JOIN users u ON u.id = s.user_id WHERE s.token = ?`,
    session,
  )
  if (!found || !db.allowed.has(passageOf(session))) return null
  const { seenNow, ...person } = found
  // Writes at most once a second, since every call passes here.
  if (!seenNow) noteSeen(db, session)
  return { ...person, disabled: person.disabled === 1 }
}

/** Nobody is kept from reading because this cannot be written: the disk may be full. */
function noteSeen(db: Books, session: string): void {
  try {
    change(db, "UPDATE sessions SET last_seen = datetime('now') WHERE token = ?", session)
  } catch {}
}

export function signOut(db: Books, token?: string | null): true {
  endSessions(db, 'token = ?', shaOfText(textOf(token)))
  return true
}

export const endSessionsOf = (db: Books, userId: number): number => endSessions(db, 'user_id = ?', userId)

/** Ends the sessions that a condition selects, also for older copies of the books, and gives their number. */
function endSessions(db: Books, which: string, value: string | number): number {
  const ended = rows<{ token: string }>(db, `SELECT token FROM sessions WHERE ${which}`, value)
  db.allowed.forget(ended.map(({ token }) => passageOf(token)))
  return change(db, `DELETE FROM sessions WHERE ${which}`, value)
}

interface ConnectedDevice {
  device: string
  started_at: string
  last_seen: string
  username: string
  display: string
}

/** The computers with recent sessions, the latest first. */
export const connectedDevices = (db: Books, { staleMinutes = STALE_MINUTES } = {}): ConnectedDevice[] =>
  rows(
    db,
    `SELECT s.device, s.started_at, s.last_seen, u.username, u.display
     FROM sessions s JOIN users u ON u.id = s.user_id
     WHERE s.last_seen > datetime('now', ?) ORDER BY s.last_seen DESC`,
    `-${staleMinutes} minutes`,
  )

/** Deletes the sessions that were not used lately, and gives their number. */
export const sweepSessions = (db: Books, { staleMinutes = STALE_MINUTES } = {}): number =>
  endSessions(db, "last_seen <= datetime('now', ?)", `-${staleMinutes} minutes`)
