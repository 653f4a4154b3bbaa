/** Warns of goods that were counted, and then came with a bill or a build that nobody was asked about. */
import type { PerhapsTwice } from '../../core/stockroom/counts/open-counts'
import { api, choose, counted, done, finding, html, leadsTo, type Markup, mayAsk, offer, qty } from '../frame'
import { SHOWN_MAX, unfinishedList } from './unfinished'

export async function countedTwice(through: string): Promise<Markup[]> {
  const found = mayAsk('stock:perhapsTwice') ? await api('stock:perhapsTwice', { through }) : []
  if (!found.length) return []
  const items = found.slice(0, SHOWN_MAX).map((goods) => ({
    what: html`<span class="mono">${goods.broughtOn}</span> ${whatCame(goods)}`,
    ...(mayAsk('stock:answerCounted')
      ? { label: 'Decide', open: offer('stock:answerCounted', () => decide(goods)) }
      : { label: 'open stock', open: leadsTo('stock') }),
  }))
  const label = `${counted(found.length, 'count')} may have the same goods as a bill or a build`
  return [
    finding(
      'medium',
      label,
      html`They came after they were counted, and nobody was asked whether they are there twice. ${unfinishedList(items, found.length - items.length)}`,
    ),
  ]
}

const whatCame = ({ code, billId, on, qtyMilli }: PerhapsTwice): string =>
  `${code} came ${billId === null ? 'from a build' : 'with a bill'}, and ${qty(qtyMilli)} had been counted on ${on}`

async function decide(goods: PerhapsTwice): Promise<void> {
  const answer = await choose(
    html`<p>${whatCame(goods)}. Are these the same goods?</p>
      <p class="dim">If they are, they are there once, at what they cost there. What you counted beyond these stays.</p>`,
    { others: 'No, others', same: 'Yes, the same' },
  )
  if (answer === null) return
  await api('stock:answerCounted', { receiptId: goods.receiptId, areCounted: answer === 'same' })
  await done(answer === 'same' ? 'They are there once now.' : 'Both stay.')
}
