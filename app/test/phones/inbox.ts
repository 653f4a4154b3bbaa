/** A stand-in for the maker's service for receipts, and for the page with which a phone sends them. */
import { webcrypto } from 'node:crypto'
import { Refused, type Routes } from '../loopback'

export function inboxRoutes() {
  const inboxes = new Map<
    string,
    { token: string; label: string; companyName: string; receipts: Map<string, Buffer> }
  >()
  const inboxOf = (id = '') => {
    const inbox = inboxes.get(id)
    if (!inbox) throw new Refused(404, { error: 'There is no such inbox.' })
    return inbox
  }
  const routes: Routes = {
    'POST /api/inbox/pair': ({ body }) => {
      const { inbox, ...phone } = JSON.parse(body)
      inboxes.set(inbox, { ...phone, receipts: new Map() })
      return {}
    },
    'POST /api/inbox/unpair': ({ body }) => {
      for (const inbox of inboxes.values()) if (inbox.token === JSON.parse(body).token) inbox.token = ''
      return {}
    },
    'GET /api/inbox/waiting': ({ query }) => ({
      receipts: [...inboxOf(query.inbox).receipts.keys()].map((id) => ({ id })),
    }),
    'GET /api/inbox/fetch': ({ query }) => inboxOf(query.inbox).receipts.get(query.id ?? ''),
    'POST /api/inbox/forget': ({ body }) => {
      const { inbox, ids } = JSON.parse(body)
      for (const id of ids) inboxOf(inbox).receipts.delete(id)
      return {}
    },
  }

  let sent = 0
  /** Sends a receipt as a paired phone does, encrypted with the browser's own functions. */
  async function send(address: string, receipt: object | string): Promise<string> {
    const secrets = new URLSearchParams(new URL(address).hash.slice(1))
    const inbox = [...inboxes.values()].find(({ token }) => token === secrets.get('t'))
    if (!inbox) throw new Error('This phone may send nothing.')
    const magic = new TextEncoder().encode('VXINBOX1')
    const nonce = webcrypto.getRandomValues(new Uint8Array(12))
    const key = await webcrypto.subtle.importKey(
      'raw',
      Buffer.from(secrets.get('k') ?? '', 'base64url'),
      'AES-GCM',
      false,
      ['encrypt'],
    )
    const text = typeof receipt === 'string' ? receipt : JSON.stringify(receipt)
    const cipher = { name: 'AES-GCM', iv: nonce, additionalData: magic }
    const sealed = await webcrypto.subtle.encrypt(cipher, key, new TextEncoder().encode(text))
    const id = `r-${String(++sent).padStart(3, '0')}`
    inbox.receipts.set(id, Buffer.concat([magic, nonce, Buffer.from(sealed)]))
    return id
  }
  return { inboxes, routes, send }
}
