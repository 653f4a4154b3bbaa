/** The dialog for a new purchase order. */
import { lineAmount, sumOf } from '../../core/ledger/money'
import {
  accountField,
  amountField,
  api,
  CTRL,
  dateField,
  documentDate,
  form,
  html,
  live,
  money,
  note,
  optional,
  quantityField,
  read,
  reckoned,
  textField,
  typedLines,
} from '../frame'
import { followGoods, goodsField, type Item, unitOf } from './goods'
import { showOrder } from './order-view'
import { boughtFor, followVendor, usualAccount, vendorField, vendorsToChoose } from './vendors'

export async function newOrderForm(): Promise<void> {
  const [vendors, items] = [await vendorsToChoose(), await api('items:list')]
  if (!vendors.length) return
  const goods = items.filter(({ tracked }) => tracked)
  const orderDate = documentDate('Order date')
  const earliest = () => orderDate.valueIfAny
  const typed = {
    vendorId: vendorField(vendors, 'Supplier'),
    orderDate,
    expectedDate: optional(dateField('Expected', null, { placeholder: 'when they said', earliest })),
    memo: textField('Notes for the supplier', '', { placeholder: 'deliver to the rear gate' }),
  }
  const lines = typedLines({
    label: 'Lines',
    add: 'Add a line',
    line: () => newLine(goods, usualAccount(typed.vendorId, vendors)),
    isBlank: ({ description, unitPrice }) => !(description.held || unitPrice.held),
    beside: ({ lines }) => {
      const total = () => sumOf(lines, amountOf)
      return live(() => html`<span class="totals" role="status"><span>Total <b>${money(total())}</b></span></span>`)
    },
  })
  followVendor(typed.vendorId, vendors, lines)
  const id = await form({
    title: 'New purchase order',
    body: html`<div class="row">${typed.vendorId} ${typed.orderDate} ${typed.expectedDate}</div>
      ${typed.memo} ${lines}
      ${note('Nothing is posted. An order is a record of what you asked for; the books do not move until the bill arrives.')}`,
    hint: `${CTRL}+Enter to create it`,
    yes: 'Create the order',
    async submit() {
      if (!lines.typed.length) throw new Error('An order needs at least one line with a description.')
      return api('po:create', { ...read(typed), lines: lines.typed.map(({ itemCode: _, ...line }) => line) })
    },
    done: 'Order created.',
  })
  if (id) await showOrder(id)
}
newOrderForm.comesTo = 'po:create' as const

type Line = ReturnType<typeof newLine>

function newLine(goods: Item[], account: string | null) {
  const itemCode = goodsField(goods)
  const line = {
    itemCode,
    description: textField('What', '', { placeholder: 'Timber, 4x2' }),
    accountCode: accountField('Account', account, boughtFor(['expense', 'asset']), {
      disabled: () => Boolean(itemCode?.valueIfAny),
    }),
    qty: quantityField('Qty', 1000),
    unit: goods.some(({ base_unit }) => base_unit) ? reckoned('Unit', (): string => unitOf(line, goods)) : null,
    unitPrice: amountField('Each', null, { placeholder: '0.00', least: 0 }),
    amount: reckoned('Amount', (): string => money(amountOf(line))),
  }
  followGoods(line, goods, account)
  return line
}

const amountOf = ({ qty, unitPrice }: Pick<Line, 'qty' | 'unitPrice'>): number =>
  lineAmount(qty.valueIfAny ?? 0, unitPrice.valueIfAny ?? 0)
