/**
 * The operations that let the person at this computer allow the links in a company's file: its keys, its addresses, and
 * the pages on which customers pay.
 */
import { copyMark } from '../core/closing/accountants-copy'
import { listFrom } from '../core/input'
import { addressLinks } from '../core/ledger/addresses'
import type { Books } from '../core/ledger/books'
import { digestOf, type Link } from '../core/links'
import { keyLinks } from '../core/local-api/keys'
import { webhookLinks } from '../core/local-api/webhooks'
import { pagesToPayOn } from '../core/pay-links/links'
import { type Engine, onBooks } from './engine'
import { apiLinks } from './local-api-running'

export const links = {
  /** The links that are off here because nobody has allowed them yet. */
  'company:links': onBooks((db) =>
    waiting(db).map(({ kind, link }) => ({ id: digestOf(link), about: link.about, kind })),
  ),

  /** Allows only the links that the person was shown, by their ids. */
  'company:allow'({ requireCompany, localApi }: Engine, { ids }: { ids: string[] }): true {
    const { db } = requireCompany()
    const seen = listFrom(ids, 'Say which links are to be allowed.')
    for (const { link } of waiting(db)) if (seen.includes(digestOf(link))) db.links.allow(link)
    localApi.startIfWanted()
    return true
  },
}

function waiting(db: Books) {
  const links = {
    address: addressLinks(db),
    app: apiLinks(db),
    key: keyLinks(db),
    webhook: webhookLinks(db),
    // From an accountant's copy no invoice is mailed, so its pay links lead nobody anywhere.
    page: copyMark(db) ? [] : pagesToPayOn(db),
  } satisfies Record<string, Link[]>
  return Object.entries(links).flatMap(([kind, found]) =>
    found.filter((link) => !db.links.has(link)).map((link) => ({ kind: kind as keyof typeof links, link })),
  )
}
