/** The lines of a sales document while they are typed, and what they come to. */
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

/** A line as the engine takes it. */
export interface DocumentLine {
  itemCode: string | null
  description: string
  /** Thousandths. */
  qty: number
  /** Cents for one unit. */
  unitPrice: number
  taxable: boolean
  revenueAccountCode: string | null
}

/** A line to begin with, and what its account is called: it may be archived by now, and the line keeps it. */
type Preset = Partial<DocumentLine> & { accountName?: string }

export interface DocumentForm {
  /** What may be sold. Without any, the lines have no choice of an item. */
  items?: Item[]
  /** The lines to begin with. */
  presets?: Preset[]
  /** What an empty description asks for. */
  placeholder: string
  /** The document's tax rate. One without is only agreed upon: its lines have no account and no tax yet. */
  taxRateBp?: Field<number>
  /** Where every line goes, while that is not the person's to choose: none has an account or a tax of its own then. */
  goesTo?(): string | null
  /** Draws what the lines come to. */
  totals(sums: Sums): Drawable
}

export interface Sums {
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
    // From a chosen item to how many of it: it brings the rest.
    next: (line, from) => (from === line.itemCode && from.held ? line.qty : undefined),
    beside: ({ lines }) =>
      live(() => html`<span class="totals" role="status">${form.totals(sumsOf(lines, form.taxRateBp))}</span>`),
  })

type Line = ReturnType<typeof newLine>

function newLine(form: DocumentForm, preset: Preset = {}) {
  const { items = [], placeholder, taxRateBp, goesTo = () => null } = form
  const disabled = () => goesTo() !== null
  const account = { disabled, heading: () => goesTo() ?? 'Revenue account' }
  const line = {
    itemCode: items.length ? optional(comboField('Item', byCode(items), preset.itemCode)) : null,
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

/** An item brings its price, its account and whether it is taxed; its name too, unless something else was typed. */
function fillFrom(item: Item, line: Line, items: Item[]): void {
  const { description, unitPrice, revenueAccountCode, taxable } = line
  if (!description.held || items.some(({ name }) => name === description.held)) description.value = item.name
  unitPrice.value = item.unit_price_cents
  if (revenueAccountCode) revenueAccountCode.value = item.revenue_code
  if (taxable !== true) taxable.value = item.taxable === 1
}

const amountOf = ({ qty, unitPrice }: Line): number => lineAmount(qty.valueIfAny ?? 0, unitPrice.valueIfAny ?? 0)

/** What cannot be read yet counts for nothing. */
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
