/** A client for Stripe, with the business's own key. The money goes to the business's own account there. */
import type { Host } from '../host'
import { parsed } from '../input'
import { STRIPE_API } from '../installation/sites'
import { reach, textIn, unreadable, withoutSecret } from '../services/reaching'

/** The version of Stripe's interface whose answers this program reads. */
const STRIPE_VERSION = '2024-06-20'

/**
 * Sends one request to Stripe. Errors are sentences for the person at the keyboard, with the status of Stripe's refusal
 * as their cause.
 */
export type Stripe = <Answer>(method: 'GET' | 'POST', path: string, params?: Params) => Promise<Answer>

interface Params {
  [name: string]: Param
}
type Param = string | number | Param[] | Params

export const stripeWith =
  (key: string, host: Pick<Host, 'fetch'>, patienceMs?: number): Stripe =>
  async <Answer>(method: 'GET' | 'POST', path: string, params?: Params) => {
    const { status, bytes } = await reach(
      `${STRIPE_API}/v1${path}`,
      {
        method,
        headers: {
          authorization: `Bearer ${key}`,
          'stripe-version': STRIPE_VERSION,
          ...(params && { 'content-type': 'application/x-www-form-urlencoded' }),
        },
        body: params && encoded(params),
      },
      { host, who: 'Stripe', secret: key, patienceMs },
    )
    const answer = Object(parsed(withoutSecret(bytes.toString(), key)))
    if (status >= 200 && status < 300) return answer as Answer
    throw new Error(REFUSALS[status] ?? answer.error?.message ?? `Stripe answered ${status}.`, { cause: status })
  }

const REFUSALS: Record<number, string> = {
  401: 'Stripe did not recognise that key.',
  403: 'That key is valid but was not given permission for this. It needs write on Payment links, Prices and Products, and read on Checkout sessions, Payment intents, Charges and Balance transactions.',
}

/** Stripe reads nested values as "line_items[0][price]=…". */
const encoded = (params: Params): string => new URLSearchParams([...pairsOf(params)]).toString()

function* pairsOf(params: Params | Param[], within = ''): Generator<[string, string]> {
  for (const [name, value] of Object.entries(params)) {
    const path = within ? `${within}[${name}]` : name
    if (typeof value === 'object') yield* pairsOf(value, path)
    else yield [path, String(value)]
  }
}

/** Something that Stripe has made. Without an id it would be lost, so `checkMade` refuses such an answer. */
interface Made {
  id: string
  url: string
}

export function checkMade(answer: Partial<Made>): Made {
  const made = { id: textIn(answer.id), url: textIn(answer.url) }
  if (made.id) return made
  throw unreadable('Stripe')
}
