/** What is on the shelf and what it is worth, tied back to the accounts that it sits in. */
import type { StockCheckRow } from '../../core/stockroom/stock'
import {
  actions,
  api,
  card,
  counted,
  drawList,
  empty,
  html,
  type Markup,
  money,
  need,
  newPage,
  note,
  onClick,
  screens,
  today,
} from '../frame'
import { countForm } from './count-form'
import { showItemLedger } from './item-ledger'
import { trackItemForm } from './track-form'
import { units } from './units'

screens.stock = async () => {
  const page = newPage()
  const [stock, check, items] = await Promise.all([
    api('stock:list'),
    // The list stands without the check.
    api('stock:check', { asOf: today() }).catch(() => null),
    api('items:list'),
  ])
  const worth = stock.reduce((sum, { value }) => sum + value, 0)
  const oversold = stock.filter(({ onHand }) => onHand < 0).length
  const untracked = items.filter(({ tracked }) => !tracked).length
  page.draw(
    html`<div class="cards">
        ${card('Stock on hand', money(worth), counted(stock.length, 'tracked item'))}
        ${card('Below zero', String(oversold), oversold ? 'sold before the bill arrived' : 'nothing oversold')}
        ${card('Not tracked', String(untracked), untracked ? 'items with no stock count' : 'every item is tracked')}
      </div>
      ${check?.rows.filter(({ agrees }) => !agrees).map(disagreement)}
      <section class="panel" id="stock"></section>`,
    html`${actions.locationsForm && html`<button class="btn" id="openLocations">Locations</button>`}
      ${actions.lotsForm && html`<button class="btn" id="openLots">Lots</button>`}
      ${actions.assembliesForm && html`<button class="btn" id="openAssemblies">Assemblies</button>`}
      ${actions.newItem && html`<button class="btn" id="newItem">New item</button>`}
      <button class="btn primary" id="trackItem">Track an item</button>`,
  )
  onClick('#openLocations', () => actions.locationsForm?.())
  onClick('#openLots', () => actions.lotsForm?.())
  onClick('#openAssemblies', () => actions.assembliesForm?.())
  onClick('#newItem', () => actions.newItem?.())
  onClick('#trackItem', trackItemForm)
  drawList(need('#stock'), {
    label: 'Stock',
    rows: stock,
    columns: [
      { head: 'Code', class: 'code', width: '16%', cell: (item) => item.code },
      { head: 'Item', cell: (item) => item.name },
      { head: 'On hand', class: 'n', cell: (item) => units(item.onHand) },
      {
        head: 'Each',
        class: 'n dim roomy',
        cell: (item) => (item.onHand > 0 ? money(Math.round(item.unitCost)) : '—'),
      },
      { head: 'Value', class: 'n', cell: (item) => money(item.value) },
      { head: 'Stock account', class: 'code dim roomy', width: '110px', cell: (item) => item.inventory_code ?? '—' },
      {
        head: '',
        class: 'acts',
        width: '84px',
        cell: () => html`<button class="btn sm" data-do="count">Count</button>`,
      },
    ],
    foot: html`<tr>
      <td colspan="2">Total</td><td></td><td class="roomy"></td>
      <td class="n">${money(worth)}</td><td class="roomy"></td><td></td>
    </tr>`,
    open: showItemLedger,
    acts: { count: countForm },
    empty: empty(
      'No items are tracked yet.',
      'Tracking an item means this program counts how many you have and works out what they cost when you sell them. Anything you do not keep on a shelf (labour, a subcontractor, a call-out fee) should stay untracked.',
    ),
  })
}

const disagreement = ({ code, name, ledger, listed, difference }: StockCheckRow): Markup =>
  note(
    html`<b>${code} ${name} does not agree with this list.</b>
      The ledger says ${money(ledger)}; the items below come to ${money(listed)}, a difference of
      ${money(Math.abs(difference))}. Something reached that account other than a bill or a sale, most likely a journal
      entry.`,
    'bad',
  )
