/** Warns of money that the books seem to have twice, and that nobody has decided about. */
import type { BookedTwice } from '../../core/banking/booked-twice/finding'
import { actions, api, counted, finding, html, type Markup, mayAsk, money, offer, opens, redraw } from '../frame'
import { showEntry } from '../ledger/entry-view'
import { SHOWN_MAX, unfinishedList } from './unfinished'
import { unshown } from './unshown'

/** Where a finished statement tells what is there twice, that is asked first, and nothing else about the same entries. */
export async function bookedTwice(through: string): Promise<Markup[]> {
  const [differing, all] = await Promise.all([
    unshown(through),
    mayAsk('entries:twice') ? api('entries:twice', { through }) : [],
  ])
  const found = all.filter(({ entryId }) => !differing.some(({ entryIds }) => entryIds.includes(entryId)))
  const items = found.slice(0, SHOWN_MAX).map((twice) => ({
    what: html`<span class="mono">${twice.date}</span> ${twice.memo}, ${money(Math.abs(twice.amount))}`,
    ...(mayAsk('entries:unite')
      ? { label: 'Decide', open: offer('entries:unite', () => decide(twice)) }
      : { label: 'open journal', open: opens(showEntry, twice.entryId) }),
  }))
  const label = `${counted(found.length, 'entry seems', 'entries seem')} to have money that the books had already`
  return [
    ...differing.map(({ about, questions }) => finding('medium', about, questions)),
    ...(found.length ? [finding('medium', label, unfinishedList(items, found.length - items.length))] : []),
  ]
}

async function decide(twice: BookedTwice): Promise<void> {
  await actions.askWhetherSame({ found: [twice], isMore: false })
  await redraw()
}
