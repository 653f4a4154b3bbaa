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
  'company:links': onBooks((db) => waiting(db).map((link) => ({ id: digestOf(link), about: link.about }))),

  /** Allows only the links that the person was shown, by their ids. */
  'company:allow'({ requireCompany, localApi }: Engine, { ids }: { ids: string[] }): true {
    const { db } = requireCompany()
    const seen = listFrom(ids, 'Say which links are to be allowed.')
    for (const link of waiting(db)) if (seen.includes(digestOf(link))) db.links.allow(link)
    localApi.startIfWanted()
    return true
  },
}

function waiting(db: Books): Link[] {
  // From an accountant's copy no invoice is mailed, so its pay links lead nobody anywhere.
  const pages = copyMark(db) ? [] : pagesToPayOn(db)
  const links = [...addressLinks(db), ...apiLinks(db), ...keyLinks(db), ...webhookLinks(db), ...pages]
  return links.filter((link) => !db.links.has(link))
}
