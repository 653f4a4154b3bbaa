/** Creates a long log of API calls, and records of sent mail. */
import { type Books, change, insert } from '../../src/core/ledger/books'
import { createToken } from '../../src/core/local-api/keys'
import type { Readings } from '../room'
import { dayOf, times } from '../years'

const CALLS = 200_000
const MAILS = 30_000

export function live(db: Books): void {
  createToken(db, { name: 'Web shop', scopes: ['sales.read'] })
  change(db, "UPDATE api_tokens SET calls = ?, last_used_at = datetime('now')", CALLS)
  for (const n of times(CALLS)) {
    insert(db, 'api_log', { token_id: 1, at: `${dayOf(n, CALLS)} 12:00:00`, op: 'invoices:list', ok: 1, ms: 2 })
  }
  for (const n of times(MAILS)) {
    const mail = { kind: 'invoice', ref_id: n, to_address: 'ann@example.com', subject: `Invoice ${n}` }
    insert(db, 'mail_sent', { ...mail, sent_at: `${dayOf(n, MAILS)} 12:00:00` })
  }
}

export const readings: Readings = {
  'mail:settings': {},
  'mail:sentFor': { payload: { kind: 'invoice', refId: MAILS - 1 } },
  'share:list': {},
  'api:serverStatus': {},
  'api:scopes': {},
  'api:tokens': {},
  'api:recent': { payload: {} },
  'api:activity': { payload: {} },
  'api:tools': {},
  'api:apps': {},
  'hooks:events': {},
  'hooks:list': {},
  'hooks:queue': {},
}
