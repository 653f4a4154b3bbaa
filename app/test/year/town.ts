/** Whom the bakery deals with over the network: its bank, its card processor, a phone, and the maker's services between. */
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
  /** None for a sale at the till. */
  id?: string
  feeCents: number
}

export async function buildTown(chart: Chart = USUAL_NUMBERS) {
  const [bank, card, stripe, inbox] = [bankRoutes(), cardRoutes(), stripeAccount(), inboxRoutes()]
  const maker = await openLoopback(SERVICE, { ...bank.routes, ...card.routes, ...inbox.routes })
  const processor = await openLoopback(STRIPE, stripe.routes)
  /** What the card processor still has of the bakery's. */
  let held = 0
  return {
    /** The person signs in at the bank's own page. */
    signInAtBank() {
      bank.state.isSignedIn = true
    },
    stripe,
    /** The numbers that the bakery's accounts have. */
    chart,
    /** Sends a receipt from the phone that was paired by this address. */
    sendReceipt: inbox.send,
    phone: '',
    /** The lines of the journal that the bank has shown on a statement. */
    shown: new Set<number>(),
    /** The bakery's own card is used, or paid off. */
    buy(movement: Purchase) {
      bank.state.transactions.push({ id: `t-${bank.state.transactions.length}`, account: 'acc-2', ...movement })
    },
    /** A customer pays by card. */
    charge({ id = `till-${card.state.movements.length}`, ...charge }: Charge) {
      held += charge.amountCents - charge.feeCents
      card.state.movements.push({ id, kind: 'charge', ...charge })
    },
    /** What the processor has sent the bank. */
    payouts: [] as { date: string; amount: number }[],
    /** The processor sends the bank all that it has. */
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
