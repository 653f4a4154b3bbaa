/** Stand-ins for the services that the bakery uses: its bank, Stripe, a phone, and the maker's services. */
import { bankRoutes } from '../banking/bank-service'
import { cardRoutes } from '../banking/card-service'
import { openLoopback } from '../loopback'
import { SERVICE } from '../makers-service'
import { STRIPE, stripeAccount } from '../pay-links/stripe'
import { inboxRoutes } from '../phones/inbox'
import { type Chart, USUAL_NUMBERS } from './chart'

export type Town = Awaited<ReturnType<typeof buildTown>>

export interface Purchase {
  date: string
  amountCents: number
  description: string
}

interface Charge extends Purchase {
  /** Missing for a sale at the till. */
  id?: string
  feeCents: number
}

export async function buildTown(chart: Chart = USUAL_NUMBERS) {
  const [bank, card, stripe, inbox] = [bankRoutes(), cardRoutes(), stripeAccount(), inboxRoutes()]
  const maker = await openLoopback(SERVICE, { ...bank.routes, ...card.routes, ...inbox.routes })
  const processor = await openLoopback(STRIPE, stripe.routes)
  /** The money that the card processor has not paid out yet. */
  let held = 0
  return {
    /** Signs in on the bank's own page. */
    signInAtBank() {
      bank.state.isSignedIn = true
    },
    stripe,
    /** The bakery's account numbers. */
    chart,
    /** Sends a receipt from the phone that was paired with this address. */
    sendReceipt: inbox.send,
    phone: '',
    /** The journal lines that were on a statement already. */
    shown: new Set<number>(),
    /** Adds a movement of the bakery's card. */
    buy(movement: Purchase) {
      bank.state.transactions.push({ id: `t-${bank.state.transactions.length}`, account: 'acc-2', ...movement })
    },
    /** Adds a card payment by a customer. */
    charge({ id = `till-${card.state.movements.length}`, ...charge }: Charge) {
      held += charge.amountCents - charge.feeCents
      card.state.movements.push({ id, kind: 'charge', ...charge })
    },
    /** The payouts from the processor to the bank. */
    payouts: [] as { date: string; amount: number }[],
    /** Pays out everything that the processor has. */
    payOut(date: string) {
      if (held <= 0) return
      card.state.movements.push({
        id: `payout-${date}`,
        kind: 'payout',
        date,
        amountCents: -held,
        description: 'Payout',
      })
      this.payouts.push({ date, amount: held })
      held = 0
    },
    fetch: ((address, options) =>
      (String(address).startsWith(STRIPE) ? processor : maker).fetch(address, options)) as typeof fetch,
    close() {
      maker.close()
      processor.close()
    },
  }
}
