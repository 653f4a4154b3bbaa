/** Warns of clearing accounts that cannot be right: a payout was not taken out of one, or more than came in. */
import { api, counted, html, type Markup, mayAsk, money } from '../frame'
import { warning } from './unfinished'

/** Returns a warning for each kind. They do not prevent closing. */
export async function unsettled(through: string): Promise<Markup[]> {
  if (!mayAsk('card:unsettled')) return []
  const { payouts, overdrawn } = await api('card:unsettled', { through })
  return [
    payouts.length > 0 &&
      warning(
        `${counted(payouts.length, 'card payout')} did not reach the books`,
        'banking',
        payouts.map(
          ({ paidOn, account, amountCents }) =>
            html`<span class="mono">${paidOn}</span> ${money(Math.abs(amountCents))} still stands in ${account}. Its row from the bank belongs there.`,
        ),
      ),
    overdrawn.length > 0 &&
      warning(
        'More was paid out than was sold by card',
        'banking',
        overdrawn.map(
          ({ account, balance }) =>
            html`${account} is at ${money(balance)}. Sales of its card feed may be waiting, or were posted without it.`,
        ),
      ),
  ].filter((each) => each !== false)
}
