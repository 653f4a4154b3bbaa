/** Where this company finds the maker's services, and whether copies of its books go there. */
import { randomBytes } from 'node:crypto'
import { textOf } from '../input'
import { SHARE_SITE } from '../installation/sites'
import { getAddress, setAddress } from '../ledger/addresses'
import { type Books, getMeta, setMeta, transact } from '../ledger/books'

export interface CloudSettings {
  /** The services' address without a slash at its end; empty when the company uses none. */
  endpoint: string
  /** Whether sealed copies of the books are sent. */
  enabled: boolean
  /** What the services know the company by; empty until they first need to. */
  companyId: string
  /** When the last copy was sent, in UTC. */
  lastUpload: string
}

export const cloudSettings = (db: Books): CloudSettings => ({
  endpoint: getAddress(db, 'cloud_endpoint') ?? '',
  enabled: getMeta(db, 'cloud_enabled') === '1',
  companyId: getMeta(db, 'cloud_company_id') ?? '',
  lastUpload: getMeta(db, 'cloud_last_upload') ?? '',
})

export const newCloudId = () => `co-${randomBytes(9).toString('base64url').replace(/[-_]/g, '').toLowerCase()}`

/** What tells the company from every other, also from one of the same name: made of nothing but chance, and kept. */
export function companyCloudId(db: Books): string {
  const { companyId } = cloudSettings(db)
  if (companyId) return companyId
  const id = newCloudId()
  setMeta(db, 'cloud_company_id', id)
  return id
}

/** The website on which share links are read, and which a phone opens to send receipts. */
export const shareSite = (db: Books): string => getAddress(db, 'share_site') ?? SHARE_SITE

/** No address brings back the maker's own. */
export const setShareSite = (db: Books, site: string | null): void =>
  setAddress(db, 'share_site', addressFrom(site, 'The address a share is read at') || null)

export interface CloudChanges {
  endpoint?: string | null
  enabled?: boolean | null
}

/** Changes what is given and leaves the rest, so nothing given only reads. */
export function setCloudSettings(db: Books, { endpoint = null, enabled = null }: CloudChanges): CloudSettings {
  return transact(db, () => {
    if (endpoint !== null) setAddress(db, 'cloud_endpoint', addressFrom(endpoint, 'The backup service address'))
    if (enabled && !cloudSettings(db).endpoint) {
      throw new Error('Set the backup service address before switching cloud copies on.')
    }
    if (enabled !== null) setMeta(db, 'cloud_enabled', enabled ? '1' : '0')
    return cloudSettings(db)
  })
}

function addressFrom(typed: string | null, what: string): string {
  const address = textOf(typed).trim().replace(/\/+$/, '')
  if (address && !/^https:\/\/[^\s/]/.test(address)) {
    throw new Error(`${what} has to start with https://`)
  }
  return address
}
