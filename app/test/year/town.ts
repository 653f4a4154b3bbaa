/** Whom the bakery deals with over the network: its bank, its card processor, and the maker's services between them. */
import { bankRoutes } from '../banking/bank-service'
import { cardRoutes } from '../banking/card-service'
import { openLoopback } from '../loopback'
import { SERVICE } from '../makers-service'
import { STRIPE, stripeAccount } from '../pay-links/stripe'

export type Town = Awaited<ReturnType<typeof buildTown>>

interface Charge {
  /** None for a sale at the till. */
  id?: string
  date: string
  amountCents: number
  feeCents: number
  description: string
}

export async function buildTown() {
  const [bank, card, stripe] = [bankRoutes(), cardRoutes(), stripeAccount()]
  const maker = await openLoopback(SERVICE, { ...bank.routes, ...card.routes })
  const processor = await openLoopback(STRIPE, stripe.routes)
  /** What the card processor still has of the bakery's. */
  let held = 0
  return {
    bank: bank.state,
    stripe,
    /** The lines of the journal that the bank has shown on a statement. */
    shown: new Set<number>(),
    get held() {
      return held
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
