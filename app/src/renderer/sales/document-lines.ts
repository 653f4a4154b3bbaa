/** The lines of quotes, orders, invoices and credit notes while they are typed, with their totals. */
import type { Answer } from '../../api'
import { lineAmount, taxAmount } from '../../core/ledger/money'
import {
  accountFor,
  accountsOf,
  amountField,
  byCode,
  checkField,
  comboField,
  type Drawable,
  type Field,
  html,
  live,
  money,
  optional,
  quantityField,
  reckoned,
  textField,
  typedLines,
} from '../frame'

type Item = Answer<'items:list'>[number]

/** A line as the operations take it. */
interface DocumentLine {
  itemCode: string | null
  description: string
  /** In thousandths. */
  qty: number
  /** The price of one unit, in cents. */
  unitPrice: number
  taxable: boolean
  revenueAccountCode: string | null
}

/**
 * The values of an existing line. The account's name is needed because the account may be archived, and so missing from
 * the list.
 */
type Preset = Partial<DocumentLine> & { accountName?: string }

export interface DocumentForm {
  /** The items to choose from. Without any, the lines have no field for an item. */
  items?: Item[]
  /** The first lines. */
  presets?: Preset[]
  /** The placeholder of an empty description. */
  placeholder: string
  /** The document's tax rate. Sales orders have none, and then the lines have no fields for an account or for tax. */
  taxRateBp?: Field<number>
  /** The account for all lines, when the person cannot choose it. The fields for account and tax are then disabled. */
  goesTo?(): string | null
  /** Draws the totals. */
  totals(sums: Sums): Drawable
}

interface Sums {
  subtotal: number
  tax: number
  total: number
}

export const documentLines = (form: DocumentForm) =>
  typedLines({
    label: 'Lines',
    add: 'Add line',
    presets: form.presets,
    line: (preset?: Preset) => newLine(form, preset),
    // After choosing an item, Enter moves on to its quantity, since the item fills in the other fields.
    next: (line, from) => (from === line.itemCode && from.held ? line.qty : undefined),
    beside: ({ lines }) =>
      live(() => html`<span class="totals" role="status">${form.totals(sumsOf(lines, form.taxRateBp))}</span>`),
  })

type Line = ReturnType<typeof newLine>

const NO_ITEM = 'No such item. Leave this empty, and describe what you sold.'

function newLine(form: DocumentForm, preset: Preset = {}) {
  const { items = [], placeholder, taxRateBp, goesTo = () => null } = form
  const disabled = () => goesTo() !== null
  const account = { disabled, heading: () => goesTo() ?? 'Revenue account' }
  const line = {
    itemCode: items.length
      ? optional(comboField('Item', byCode(items), preset.itemCode, { none: () => NO_ITEM }))
      : null,
    description: textField('Description', preset.description, { placeholder }),
    revenueAccountCode: taxRateBp
      ? comboField(
          'Revenue account',
          byCode(accountsFor(preset)),
          preset.revenueAccountCode ?? accountFor('sales')?.code,
          account,
        )
      : null,
    qty: quantityField('Qty', preset.qty ?? 1000),
    unitPrice: amountField('Rate', preset.unitPrice, {
      placeholder: '0.00',
      least: 0,
      insteadOfLess: 'Take a discount off the rate of what it is for.',
      ...(taxRateBp && { blank: 0 }),
    }),
    amount: reckoned('Amount', (): string => money(amountOf(line))),
    taxable: taxRateBp ? checkField('Tax', preset.taxable ?? true, { disabled }) : (true as const),
  }
  line.itemCode?.whenChanged(({ valueIfAny }) => {
    const item = items.find(({ code }) => code === valueIfAny)
    if (item) fillFrom(item, line, items)
  })
  return line
}

function accountsFor({ revenueAccountCode: code, accountName: name = '' }: Preset): { code: string; name: string }[] {
  const accounts = accountsOf('revenue')
  return code && !accounts.some((account) => account.code === code) ? [...accounts, { code, name }] : accounts
}

/**
 * Fills in the item's price, account and tax. Its name becomes the description, unless the person has typed their own.
 */
function fillFrom(item: Item, line: Line, items: Item[]): void {
  const { description, unitPrice, revenueAccountCode, taxable } = line
  if (!description.held || items.some(({ name }) => name === description.held)) description.value = item.name
  unitPrice.value = item.unit_price_cents
  if (revenueAccountCode) revenueAccountCode.value = item.revenue_code
  if (taxable !== true) taxable.value = item.taxable === 1
}

const amountOf = ({ qty, unitPrice }: Line): number => lineAmount(qty.valueIfAny ?? 0, unitPrice.valueIfAny ?? 0)

/** The totals of the typed lines. Values that cannot be read yet count as 0. */
function sumsOf(lines: Line[], taxRateBp?: Field<number>): Sums {
  let subtotal = 0
  let taxableBase = 0
  for (const line of lines) {
    subtotal += amountOf(line)
    if (line.taxable === true || line.taxable.value) taxableBase += amountOf(line)
  }
  const rate = taxRateBp?.isDisabled ? 0 : (taxRateBp?.valueIfAny ?? 0)
  const tax = taxAmount(taxableBase, rate)
  return { subtotal, tax, total: subtotal + tax }
}
