/** The business's own Stripe key. It is stored in the company file, encrypted by this computer's secret store. */
import { type Host, type SecretStore, unwrapped } from '../host'
import { textOf } from '../input'
import { type Books, checkStillOpen, getMeta, setMeta, value } from '../ledger/books'
import { checkMade, type Stripe, stripeWith } from './stripe'
import { WAITING } from './waiting'

/** What is needed from this computer to ask Stripe for something. */
export interface Machine {
  host: Pick<Host, 'fetch' | 'secrets'>
  /** How long to wait for Stripe. Shorter than usual where a person is waiting for something else. */
  patienceMs?: number
}

const SECRET_KEY = /^sk_/
const RESTRICTED_KEY = /^rk_/

/** Tests a key by making a payment link that is never sent to anybody, and stores it if that works. */
export async function setPayKey(db: Books, given: { key: string }, { host }: Machine): Promise<{ stored: true }> {
  const key = textOf(given.key).trim()
  if (!key) throw new Error('No key was given.')
  if (SECRET_KEY.test(key)) throw new Error('That is a secret key. Use a restricted one.')
  if (!RESTRICTED_KEY.test(key)) {
    throw new Error('That does not look like a Stripe restricted key. They begin with rk_.')
  }
  await probe(stripeWith(key, host))
  setMeta(db, 'pay_key_wrapped', storeOf(host).encrypt(key))
  setMeta(db, 'pay_key_tail', key.slice(-4))
  return { stored: true }
}

function storeOf({ secrets }: Machine['host']): SecretStore {
  if (secrets?.available()) return secrets
  throw new Error(
    'This computer will not store a key safely, so this program will not store one at all. Your Stripe key is not going in the company file.',
  )
}

async function probe(stripe: Stripe): Promise<void> {
  const price = checkMade(
    await stripe('POST', '/prices', {
      currency: 'usd',
      unit_amount: 1,
      product_data: { name: 'Orvane key check' },
    }),
  )
  const link = checkMade(
    await stripe('POST', '/payment_links', {
      line_items: [{ price: price.id, quantity: 1 }],
      metadata: { orvane: 'key-check' },
    }),
  )
  await stripe('POST', `/payment_links/${link.id}`, { active: 'false' })
}

/** Forgets the key. Customers can still pay on existing links, since those are at Stripe. */
export function forgetPayKey(db: Books): { forgotten: true } {
  setMeta(db, 'pay_key_wrapped', '')
  setMeta(db, 'pay_key_tail', '')
  return { forgotten: true }
}

/** The key; null when there is none, or this computer cannot decrypt it. */
const payKey = (db: Books, { secrets }: Machine['host']): string | null =>
  unwrapped(getMeta(db, 'pay_key_wrapped'), secrets)

/** A client for Stripe with the stored key; null when there is none that this computer can read. */
export function stripeOf(db: Books, { host, patienceMs }: Machine): Stripe | null {
  const key = payKey(db, host)
  if (!key) return null
  const stripe = stripeWith(key, host, patienceMs)
  return async <Answer>(...asked: Parameters<Stripe>) => {
    const answer = await stripe<Answer>(...asked)
    // If the books were closed meanwhile, stop here: what Stripe made next could not be stored.
    checkStillOpen(db)
    return answer
  }
}

export function payStatus(db: Books, { host }: Machine) {
  return {
    connected: Boolean(getMeta(db, 'pay_key_wrapped')),
    /** False if the key was stored on another computer, whose encryption this one cannot undo. */
    readable: payKey(db, host) !== null,
    tail: getMeta(db, 'pay_key_tail') ?? '',
    liveLinks: value<number>(db, "SELECT COUNT(*) FROM pay_links WHERE state = 'live'") ?? 0,
    waitingToRecord: value<number>(db, `SELECT COUNT(*) FROM ${WAITING}`) ?? 0,
  }
}
