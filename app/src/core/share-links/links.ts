/** The links through which others read the reports in a browser: made, copied again, and taken down. */
import { addDays, now, today } from '../dates'
import { type Host, type KeptSecret, keptSecret, type SecretStore, secretIn } from '../host'
import { textOf, wholeFrom } from '../input'
import { type Books, change, insert, rows, value } from '../ledger/books'
import { askService, askServiceAt, GLANCE_MS, type Installation } from '../services/asking'
import { cloudSettings, shareSite } from '../services/settings'
import { generateShareKey, sealSnapshot } from './envelope'
import { buildSnapshot, type SnapshotRequest } from './snapshot'

const DAYS_MAX = 365
const KEPT_DAYS = 90
const PASSCODE_MAX = 60
const SERVICE = 'share service'

/** Whoever shares asks the service, and keeps the keys of the links. */
export interface Sharer extends Installation {
  host: Installation['host'] & Pick<Host, 'secrets'>
}

export interface NewShare extends SnapshotRequest {
  /** How long it can be read: 30 days when nobody says. */
  days?: number | null
  /** A second lock, which the service checks. It is kept nowhere here. */
  passcode?: string | null
}

export async function createShare(db: Books, share: NewShare, company: string, by: Sharer) {
  const { endpoint } = cloudSettings(db)
  if (!endpoint) throw new Error('No service address is set, so there is nowhere to put a share.')
  // A text is refused, also when it reads as a number.
  const { days = 30 } = share
  const lasts = wholeFrom(
    typeof days === 'number' ? days : null,
    `A share can last between 1 and ${DAYS_MAX} days.`,
    1,
    DAYS_MAX,
  )
  const passcode = passcodeFrom(share.passcode)
  const snapshot = buildSnapshot(db, share, company)
  const key = generateShareKey()
  const envelope = sealSnapshot(snapshot, key)
  const kept = keptSecret(key, by.host.secrets)
  const expires = addDays(today(), lasts) ?? today()
  const site = shareSite(db)

  const headers = { 'x-vx-expires': expires, ...(passcode && { 'x-vx-passcode': passcode }) }
  const request = { path: '/api/share/create', method: 'POST', body: envelope, headers, service: SERVICE } as const
  const { id }: { id: unknown } = Object(await askServiceAt(endpoint, request, by))
  if (!isShareId(id)) throw new Error('The service did not say where it put the share.')
  const { asOf, from, note } = snapshot
  const bytes = envelope.length
  try {
    insert(db, 'shares', { id, as_of: asOf, period_from: from, ...kept, note, bytes, expires_at: expires })
  } catch {
    // It would stay up, and nobody would know of it.
    await askServiceAt(endpoint, takingDown(id), by).catch(() => {})
    throw new Error(
      'The link could not be kept in these books, so it was taken down again. Open them and make another.',
    )
  }
  return { id, url: shareUrl(site, id, key), expires, bytes, asOf, locked: passcode !== '' }
}

/** It becomes a part of an address. */
const isShareId = (id: unknown): id is string => typeof id === 'string' && /^[\w-]{1,200}$/.test(id)

/** It travels in a header, which takes no other letters. */
function passcodeFrom(typed: unknown): string {
  const passcode = textOf(typed).trim()
  if (/[^ -~]/.test(passcode)) {
    throw new Error('A passcode can have letters from A to Z, digits and signs, but no accents and no other letters.')
  }
  if (passcode.length > PASSCODE_MAX) throw new Error(`A passcode can have ${PASSCODE_MAX} characters at most.`)
  return passcode
}

/** What follows the # stays with whoever has the link: no browser sends it to a server. */
const shareUrl = (site: string, id: string, key: string): string => `${site}/s/${id}#${key}`

interface ShareRow extends KeptSecret {
  id: string
  as_of: string
  period_from: string
  note: string
  bytes: number
  created_at: string
  expires_at: string
  revoked_at: string | null
}

export interface ListedShare {
  id: string
  asOf: string
  from: string
  note: string
  bytes: number
  createdAt: string
  expiresAt: string
  revokedAt: string | null
  state: 'live' | 'expired' | 'revoked'
  /** The link, while it can be opened and this computer still has its key. */
  url: string | null
}

/** The newest first. */
export function listShares(db: Books, secrets?: SecretStore): ListedShare[] {
  const site = shareSite(db)
  return rows<ShareRow>(db, 'SELECT * FROM shares ORDER BY created_at DESC, rowid DESC').map((share) => {
    const { id, as_of, period_from, note, bytes, created_at, expires_at, revoked_at } = share
    const state = revoked_at ? 'revoked' : expires_at < today() ? 'expired' : 'live'
    const key = state === 'live' && secretIn(share, secrets)
    return {
      ...{ id, asOf: as_of, from: period_from, note, bytes },
      ...{ createdAt: created_at, expiresAt: expires_at, revokedAt: revoked_at, state },
      url: key ? shareUrl(site, id, key) : null,
    }
  })
}

export interface ShareActivity {
  live: number
  /** The openings of each, the newest first. */
  shares: { id: string; locked: boolean; opens: { at: string; country?: string }[] }[]
}

/** What the service knows of the openings. */
export const shareActivity = async (db: Books, by: Installation): Promise<ShareActivity> =>
  cloudSettings(db).endpoint
    ? askService(db, { path: '/api/share/status', service: SERVICE, patienceMs: GLANCE_MS }, by)
    : { live: 0, shares: [] }

/** Takes a link down for good. Taken down twice, it keeps the first time. */
export async function revokeShare(
  db: Books,
  { id }: { id: string },
  by: Installation,
): Promise<{ id: string; revoked: true }> {
  if (!cloudSettings(db).endpoint) throw new Error('No service address is set.')
  if (value(db, 'SELECT 1 FROM shares WHERE id = ?', id) === null) throw new Error('No share with that reference.')
  await askService(db, takingDown(id), by)
  change(db, 'UPDATE shares SET revoked_at = ? WHERE id = ? AND revoked_at IS NULL', now(), id)
  return { id, revoked: true }
}

const takingDown = (id: string) =>
  ({ path: '/api/share/revoke', query: { id }, method: 'POST', service: SERVICE }) as const

/** Forgets the links that nobody has been able to open for long. */
export function forgetDeadShares(db: Books): { removed: number } {
  const before = addDays(today(), -KEPT_DAYS)
  return {
    removed: change(
      db,
      `DELETE FROM shares WHERE (revoked_at IS NOT NULL OR expires_at < @before) AND created_at < @before || ' 00:00:00'`,
      { before },
    ),
  }
}
