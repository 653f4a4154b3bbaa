/**
 * A stand-in for Stripe. It has prices, payment links and checkout sessions, takes payments, and keeps a balance until
 * the money is refunded or paid out. It also checks which key is used.
 */
import { Refused, type Routes } from '../loopback'

export const STRIPE = 'https://api.stripe.com'

interface Visit {
  id: string
  payment_status: 'paid' | 'unpaid'
  created: number
  amount_total: number
  payment_intent: string | null
  customer_details: { email: string } | null
}

/** A movement of the balance. Like Stripe, it lists the newest first. */
interface Moved {
  id: string
  object: 'balance_transaction'
  type: 'charge' | 'refund' | 'payout'
  amount: number
  fee: number
  net: number
  created: number
  description: string
}

export function stripeAccount() {
  let made = 0
  const next = (kind: string) => `${kind}_${++made}`
  const prices = new Map<string, number>()
  const links = new Map<string, { amount: number; isActive: boolean; visits: Visit[] }>()
  const moved: Moved[] = []
  const move = (type: Moved['type'], id: string, amount: number, { fee = 0, day = '2026-10-31' } = {}) => {
    const created = Date.parse(`${day}T12:00:00Z`) / 1000
    const change = { type, amount, fee, net: amount - fee, created, description: `${type} ${id}` }
    moved.unshift({ id: `txn_${id}`, object: 'balance_transaction', ...change })
    return { id, object: type, amount: Math.abs(amount) }
  }
  const held = () => moved.reduce((sum, { net }) => sum + net, 0)
  const chargeOf = (intent: string) => moved.find(({ id }) => id === `txn_${intent}`)

  const account = {
    /** Opens a payment link's page as a customer, and pays unless `paysAt` is null. */
    visit(linkId: string, { feeCents = 0, paysAt = '2026-10-05' as string | null } = {}): Visit {
      const link = links.get(linkId)
      if (!link?.isActive) throw new Error('This page takes no payments any more.')
      const intent = paysAt && next('pi')
      if (intent) move('charge', intent, link.amount, { fee: feeCents, day: paysAt })
      const visit: Visit = {
        id: next('cs'),
        payment_status: paysAt ? 'paid' : 'unpaid',
        created: Date.parse(`${paysAt ?? '2026-10-01'}T12:00:00Z`) / 1000,
        amount_total: link.amount,
        payment_intent: intent,
        customer_details: paysAt ? { email: 'ann@example.com' } : null,
      }
      link.visits.unshift(visit)
      return visit
    },
    /** A payment by card that did not come through a link. */
    charge: (amount: number, fee: number, day: string) => move('charge', next('ch'), amount, { fee, day }),
    isActive: (linkId: string) => links.get(linkId)?.isActive,
    links,
    routes: {
      ...ownersOnly({
        'GET /v1/balance': () => ({ object: 'balance', available: [{ amount: held(), currency: 'usd' }] }),
        'GET /v1/balance_transactions': ({ query }) => listOf(moved, query),
        'GET /v1/payment_links/*': (_, id) => ({ id, object: 'payment_link', active: links.get(id)?.isActive }),
        'POST /v1/refunds': ({ body }) => {
          const asked = new URLSearchParams(body)
          const charge = chargeOf(asked.get('payment_intent') ?? '')
          if (!charge) throw new Refused(404, { error: { message: 'No such payment_intent' } })
          return move('refund', next('re'), -Number(asked.get('amount') ?? charge.amount))
        },
        'POST /v1/payouts': ({ body }) => {
          const amount = Number(new URLSearchParams(body).get('amount'))
          if (amount > held()) throw new Refused(400, { error: { message: 'You have insufficient funds' } })
          return move('payout', next('po'), -amount)
        },
      }),
      ...guarded({
        'POST /v1/prices': ({ body }) => {
          const id = next('price')
          prices.set(id, Number(new URLSearchParams(body).get('unit_amount')))
          return { id }
        },
        'POST /v1/payment_links': ({ body }) => {
          const id = next('plink')
          const amount = prices.get(new URLSearchParams(body).get('line_items[0][price]') ?? '')
          if (!amount) throw new Refused(400, { error: { message: 'No such price' } })
          links.set(id, { amount, isActive: true, visits: [] })
          return { id, url: `https://buy.stripe.com/${id}` }
        },
        'POST /v1/payment_links/*': ({ body }, id) => {
          const link = links.get(id)
          if (!link) throw new Refused(404, { error: { message: `No such payment_link: '${id}'` } })
          link.isActive = new URLSearchParams(body).get('active') === 'true'
          return { id }
        },
        'GET /v1/checkout/sessions': ({ query }) => {
          return listOf(links.get(query.payment_link ?? '')?.visits ?? [], query)
        },
        'GET /v1/checkout/sessions/*': (_, id) => {
          const visit = [...links.values()].flatMap(({ visits }) => visits).find((each) => each.id === id)
          if (!visit) throw new Refused(404, { error: { message: `No such checkout.session: ${id}` } })
          return visit
        },
        'GET /v1/payment_intents/*': (_, id) => ({
          id,
          latest_charge: { balance_transaction: chargeOf(id) },
        }),
      }),
    },
  }
  return account
}

function listOf<Kept extends { id: string }>(all: Kept[], query: Record<string, string>) {
  const from = all.findIndex(({ id }) => id === query.starting_after) + 1
  const to = from + Number(query.limit ?? 10)
  return { object: 'list', data: all.slice(from, to), has_more: to < all.length }
}

/** Routes that the program's restricted key must not use. The tests call them as the account's owner. */
function ownersOnly(routes: Routes): Routes {
  const guard: (route: Routes[string]) => Routes[string] = (route) => (asked, id) => {
    if (String(asked.headers.authorization).startsWith('Bearer sk_')) return route(asked, id)
    throw new Refused(403, { error: { message: 'The provided key does not have the required permissions' } })
  }
  return Object.fromEntries(Object.entries(routes).map(([name, route]) => [name, guard(route)]))
}

/** Routes that need a restricted key. One such key, "rk_narrow", may not use payment links. */
function guarded(routes: Routes): Routes {
  const guard: (route: Routes[string]) => Routes[string] = (route) => (asked, id) => {
    const key = String(asked.headers.authorization).replace('Bearer ', '')
    if (!key.startsWith('rk_')) throw new Refused(401, { error: { message: `Invalid API Key provided: ${key}` } })
    if (key === 'rk_narrow' && asked.route.includes('payment_links')) {
      throw new Refused(403, { error: { message: 'The provided key does not have the required permissions' } })
    }
    return route(asked, id)
  }
  return Object.fromEntries(Object.entries(routes).map(([name, route]) => [name, guard(route)]))
}
