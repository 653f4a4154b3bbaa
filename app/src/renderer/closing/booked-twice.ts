/** Warns of money that the books seem to have twice, and that nobody has decided about. */
import type { BookedTwice } from '../../core/banking/booked-twice/finding'
import { actions, api, counted, finding, html, type Markup, mayAsk, money, offer, opens, redraw } from '../frame'
import { showEntry } from '../ledger/entry-view'
import { SHOWN_MAX, unfinishedList } from './unfinished'

export async function bookedTwice(through: string): Promise<Markup[]> {
  const found = mayAsk('entries:twice') ? await api('entries:twice', { through }) : []
  if (!found.length) return []
  const items = found.slice(0, SHOWN_MAX).map((twice) => ({
    what: html`<span class="mono">${twice.date}</span> ${twice.memo}, ${money(Math.abs(twice.amount))}`,
    ...(mayAsk('entries:unite')
      ? { label: 'Decide', open: offer('entries:unite', () => decide(twice)) }
      : { label: 'open journal', open: opens(showEntry, twice.entryId) }),
  }))
  return [
    finding(
      'medium',
      `${counted(found.length, 'entry seems', 'entries seem')} to have money that the books had already`,
      unfinishedList(items, found.length - items.length),
    ),
  ]
}

async function decide(twice: BookedTwice): Promise<void> {
  await actions.askWhetherSame({ found: [twice], isMore: false })
  await redraw()
}
