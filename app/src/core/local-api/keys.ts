/**
 * The keys with which other programs on this computer reach the books. A key is shown once, when it is issued: the books
 * keep only its digest, from which nobody can make it again.
 */
import { createHash, createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { now, today } from '../dates'
import { dayFrom, idFrom, listFrom, nameFrom, parsed } from '../input'
import { type Books, insert, row, rows, transact, update, value } from '../ledger/books'
import type { Link } from '../links'
import { isScope, type Scope, scopesOfRole } from './scopes'

const BEGINNING = 'vxk_'
/** As much of a key as lists show. */
const PREFIX_LENGTH = 12

export interface NewToken {
  /** What it is for. */
  name: string
  scopes?: Scope[] | null
  /** Gives the key what this role holds, when no scopes are given. */
  role?: string | null
  /** The last day on which it works. */
  expiresOn?: string | null
}

export interface IssuedToken {
  id: number
  name: string
  scopes: Scope[]
  expiresOn: string | null
  /** The key itself. */
  token: string
  note: string
}

export function createToken(db: Books, { name: given, scopes, role, expiresOn = null }: NewToken): IssuedToken {
  const name = nameFrom(given, 'A token needs a name. It is the only way to tell later what to revoke')
  const granted = scopesFrom(scopes ?? (role == null ? [] : scopesOfRole(role)))
  const expires = expiresOn === null ? null : dayFrom(expiresOn, 'An expiry date must be YYYY-MM-DD')
  const token = BEGINNING + randomBytes(32).toString('base64url')
  return transact(db, () => {
    if (value(db, 'SELECT 1 FROM api_tokens WHERE name = ? AND revoked_at IS NULL', name) !== null) {
      throw new Error(`There is already a live token called ${name}`)
    }
    const key = {
      name,
      token_hash: digestOf(token).toString('hex'),
      prefix: token.slice(0, PREFIX_LENGTH),
      scopes_json: JSON.stringify(granted),
      expires_on: expires,
    }
    const id = insert(db, 'api_tokens', key)
    db.links.allow(linkOf(key))
    const note =
      'Copy it now. It is stored as a hash and cannot be shown again; revoke it and issue another if it is lost.'
    return { id, name, scopes: granted, expiresOn: expires, token, note }
  })
}

function scopesFrom(given: Scope[]): Scope[] {
  const refusal = 'A token needs at least one scope. A token that can do nothing is a token nobody can debug.'
  const unknown = listFrom(given, refusal).filter((scope) => !isScope(scope))
  if (unknown.length) {
    throw new Error(`Not a scope: ${unknown.join(', ')}. Ask for availableScopes() rather than guessing.`)
  }
  return [...new Set(given)].sort()
}

const digestOf = (token: string): Buffer => createHash('sha256').update(token).digest()

/** A key as whoever is asked about it has to know it. */
interface KeyTerms {
  name: string
  prefix: string
  token_hash: string
  scopes_json: string
  expires_on: string | null
}

const linkOf = ({ name, prefix, token_hash, scopes_json, expires_on }: KeyTerms): Link => ({
  about: `The key “${name}” (${prefix}…), which may do ${scopesIn(scopes_json).join(', ') || 'nothing'}`,
  terms: ['key', token_hash, scopes_json, expires_on],
})

/** What can be given to no key counts for nothing, whoever has written it there. */
function scopesIn(json: string): Scope[] {
  const scopes = parsed(json)
  return Array.isArray(scopes) ? scopes.filter(isScope) : []
}

/** The keys that let somebody in. */
export const keyLinks = (db: Books): Link[] => liveKeys(db).map(linkOf)

const liveKeys = (db: Books) => rows<TokenRow & KeyTerms>(db, 'SELECT * FROM api_tokens WHERE revoked_at IS NULL')

interface TokenRow {
  id: number
  name: string
  prefix: string
  scopes_json: string
  expires_on: string | null
  revoked_at: string | null
  last_used_at: string | null
  calls: number
  created_at: string
}

export interface ListedToken extends TokenRow {
  scopes: Scope[]
}

/** The keys, the newest first, without anything that one could be made of. */
export const listTokens = (db: Books, { includeRevoked }: { includeRevoked?: boolean | null } = {}): ListedToken[] =>
  rows<TokenRow>(
    db,
    `SELECT id, name, prefix, scopes_json, expires_on, revoked_at, last_used_at, calls, created_at FROM api_tokens
     WHERE revoked_at IS NULL OR ? ORDER BY created_at DESC, id DESC`,
    includeRevoked ? 1 : 0,
  ).map((token) => ({ ...token, scopes: scopesIn(token.scopes_json) }))

/** Ends a key for good, also in every copy of the books that is still to be restored. False when it had ended already. */
export function revokeToken(db: Books, { tokenId }: { tokenId: number }): boolean {
  const id = idFrom(tokenId, `No token ${tokenId}`)
  const token = row<TokenRow & KeyTerms>(db, 'SELECT * FROM api_tokens WHERE id = ?', id)
  if (!token) throw new Error(`No token ${id}`)
  return transact(db, () => {
    db.whenKept.push(() => db.links.forget(linkOf(token)))
    return token.revoked_at === null && update(db, 'api_tokens', id, { revoked_at: now() }) > 0
  })
}

/** What a caller gives of a key that it does not want to tell to a stranger. */
export interface ProofRequest {
  /** As much of the key as lists show. */
  prefix: string
  nonce: string
  /** Where the caller asks: a proof that somebody has fetched from elsewhere is worth nothing there. */
  port: number
}

/** Proves that the books know a key, by its digest; null when they know none that begins so. */
export function proofOf(db: Books, { prefix, nonce, port }: ProofRequest): string | null {
  const key = liveKeys(db).find((key) => key.prefix === prefix)
  return key ? createHmac('sha256', Buffer.from(key.token_hash, 'hex')).update(`${nonce} ${port}`).digest('hex') : null
}

/** Who calls with a key. One that has expired is still known by its name. */
export interface TokenIdentity {
  id: number
  name: string
  scopes: Scope[]
  expiresOn: string | null
  isExpired: boolean
  /** Whether this computer lets it in. One that came with the books waits for a yes. */
  isAllowed: boolean
}

/** Whose key this is, or null when it is nobody's. */
export function verifyToken(db: Books, key: string, on = today()): TokenIdentity | null {
  if (!key.startsWith(BEGINNING)) return null
  const digest = digestOf(key)
  // Every one is compared, also after the right one, so that how long it takes tells nothing.
  const [found] = liveKeys(db).filter(({ token_hash }) => {
    const known = Buffer.from(token_hash, 'hex')
    return known.length === digest.length && timingSafeEqual(known, digest)
  })
  if (!found) return null
  const { id, name, scopes_json, expires_on } = found
  const isExpired = expires_on !== null && expires_on < on
  return {
    id,
    name,
    scopes: scopesIn(scopes_json),
    expiresOn: expires_on,
    isExpired,
    isAllowed: db.links.has(linkOf(found)),
  }
}
