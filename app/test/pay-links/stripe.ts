/** Stripe as pay links meet it: it keeps prices, links and visits, takes payments, and knows who asks. */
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

export function stripeAccount() {
  let made = 0
  const next = (kind: string) => `${kind}_${++made}`
  const prices = new Map<string, number>()
  const links = new Map<string, { amount: number; isActive: boolean; visits: Visit[] }>()
  const fees = new Map<string, number>()

  const account = {
    /** Opens the page of a link, and pays there unless the customer only looks. */
    visit(linkId: string, { feeCents = 0, paysAt = '2026-10-05' as string | null } = {}): Visit {
      const link = links.get(linkId)
      if (!link?.isActive) throw new Error('This page takes no payments any more.')
      const intent = paysAt && next('pi')
      if (intent) fees.set(intent, feeCents)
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
    isActive: (linkId: string) => links.get(linkId)?.isActive,
    links,
    routes: guarded({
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
        const visits = links.get(query.payment_link ?? '')?.visits ?? []
        const from = visits.findIndex(({ id }) => id === query.starting_after) + 1
        const to = from + Number(query.limit ?? 10)
        return { object: 'list', data: visits.slice(from, to), has_more: to < visits.length }
      },
      'GET /v1/payment_intents/*': (_, id) => ({
        id,
        latest_charge: { balance_transaction: { id: `txn_${id}`, fee: fees.get(id) } },
      }),
    }),
  }
  return account
}

/** Only the business's restricted keys may ask, and one of them may only read. */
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
