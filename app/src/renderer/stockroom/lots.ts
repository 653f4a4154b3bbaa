/** The list of lots, with a warning about those that have expired or soon will. */
import type { Answer } from '../../api'
import {
  api,
  button,
  byId,
  comboField,
  type Drawable,
  dateField,
  empty,
  form,
  html,
  linky,
  list,
  type Markup,
  modal,
  money,
  note,
  opens,
  optional,
  panel,
  qty,
  read,
  signed,
  textField,
  today,
} from '../frame'
import { showTrace } from './lot-trace'

export const lotsForm = (): Promise<void> =>
  modal(async () => {
    const [lots, expiring, stock] = await Promise.all([api('lots:list'), api('lots:expiring'), api('stock:list')])
    const onHand = new Map(stock.map((item) => [item.id, item.onHand]))
    const withStock = lots.map((lot) => ({ ...lot, inStock: onHand.get(lot.item_id) ?? lot.qtyMilli }))
    return {
      title: 'Lots and serial numbers',
      body: html`${atRisk(expiring)} ${panel('', listOf(withStock))}`,
      buttons: button('Add a lot', opens(newLot), 'primary'),
    }
  })
lotsForm.comesTo = 'lots:list' as const

const atRisk = ({ expired, soon, valueAtRisk }: Answer<'lots:expiring'>): Markup | false =>
  expired.length + soon.length > 0 &&
  note(
    html`<b>${expired.length} expired, ${soon.length} expiring within a month.</b> ${money(valueAtRisk)} of stock.`,
    'warn',
  )

/** A lot with the stock of its item, of which it can be no more than a part. Both in thousandths. */
type Lot = Answer<'lots:list'>[number] & { inStock: number }

const listOf = (lots: Lot[]): Markup =>
  list({
    label: 'Lots',
    rows: lots,
    columns: [
      { head: 'Item', class: 'code', cell: (lot) => lot.item_code },
      { head: 'Lot', cell: (lot) => lot.code },
      { head: 'Expiry', class: 'mono', cell: ({ expiry }) => expiryOf(expiry) },
      { head: 'On hand', class: 'n', cell: leftOf },
      { head: 'Worth', class: 'n dim', cell: (lot) => money(lot.valueCents) },
      { head: '', class: 'acts', cell: ({ id, inStock }) => linky('trace it', opens(showTrace, id, inStock)) },
    ],
    empty: empty(
      'No lots yet.',
      'A lot is the batch number off the box, or the serial number off the unit: a serial is a lot of one. They are there for the day of a recall: which batch it was, where it went, and who has it.',
    ),
  })

/** Sales that named no lot may have taken some of this one. */
const leftOf = ({ qtyMilli, inStock }: Lot): Drawable =>
  qtyMilli > inStock ? `at most ${qty(Math.max(inStock, 0))}` : signed(qtyMilli, qty)

const expiryOf = (expiry: string | null): Markup =>
  html`<span class="${expiry !== null && expiry <= today() ? 'neg' : 'dim'}">${expiry ?? '—'}</span>`

async function newLot(): Promise<void> {
  const items = await api('stock:list')
  if (!items.length) throw new Error('No items are tracked yet. A lot is some of an item’s stock.')
  const typed = {
    itemId: comboField('Item', byId(items), items.length === 1 ? items[0]?.id : null),
    code: textField('Lot or serial', '', { placeholder: 'B-1001' }),
    expiry: optional(dateField('Expiry', null, { placeholder: 'optional', earliest: today })),
  }
  await form({
    title: 'Add a lot',
    body: html`${typed.itemId}
      <div class="row2">${typed.code} ${typed.expiry}</div>
      ${note('It holds nothing yet. On the Stock screen, open the item and click on what came in, to say that it was this lot.')}`,
    yes: 'Add',
    submit: () => api('lots:create', read(typed)),
    done: 'Lot added.',
  })
}
newLot.comesTo = 'lots:create' as const
