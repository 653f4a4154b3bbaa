/** The operations of phones: pairing them with the books, and attaching the receipts that they send to bank rows. */
import { listPhones, pairPhone, phoneStatus, unpairPhone } from '../core/phones/pairing'
import { detachFromRow, placeReceipt, suggestFor, unmatchedReceipts } from '../core/phones/placing'
import { receiptStatus, takeReceipts, waitingReceipts } from '../core/phones/receipts'
import { type Engine, onBooks, reachingOut } from './engine'

export const phones = {
  'phone:status': (engine: Engine) => phoneStatus(engine.requireCompany().db, engine),
  'phone:list': ({ host, requireCompany }: Engine) => listPhones(requireCompany().db, host.secrets),
  'phone:pair': reachingOut(pairPhone),
  'phone:unpair': reachingOut(unpairPhone),
  'phone:waiting': reachingOut((db, _, by) => waitingReceipts(db, by)),
  'phone:take'(engine: Engine) {
    const { db, dir: companyDir } = engine.requireCompany()
    return takeReceipts(db, { companyDir }, engine)
  },
  'phone:receipts': onBooks((db) => receiptStatus(db)),
  'phone:unmatched': onBooks(unmatchedReceipts),
  'phone:suggest': onBooks(suggestFor),
  'phone:attach': onBooks(placeReceipt),
  'phone:detach': onBooks(detachFromRow),
}
