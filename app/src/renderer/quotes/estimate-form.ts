/** The dialog for a new quote, or for editing a draft. */
import { daysBetween } from '../../core/dates'
import type { EstimateView } from '../../core/quotes/estimates'
import { customerField, customersToChoose } from '../customers'
import {
  addDays,
  api,
  CTRL,
  documentDate,
  editing,
  form,
  html,
  money,
  notesField,
  numberField,
  optional,
  percentField,
  read,
} from '../frame'
import { type DocumentForm, documentLines } from '../sales/document-lines'
import { taxRateField } from '../sales/tax-rate'

/** Resolves with the quote's id, or with null when the person cancels. */
export async function estimateForm(draft?: EstimateView): Promise<number | null> {
  const [customers, items] = [await customersToChoose(), await api('items:list')]
  if (!customers.length) return null
  const customerId = customerField(customers, draft?.customer_id)
  const typed = {
    customerId,
    estimateDate: documentDate('Date', draft?.estimate_date),
    validDays: optional(numberField('Price holds for, days', draft ? daysHeld(draft) : 30, { least: 1 })),
    taxRateBp: draft
      ? percentField('Sales tax %', draft.tax_rate_bp, { blank: 0 })
      : await taxRateField(() => customerId.valueIfAny, { blank: 0 }),
    memo: notesField('Note to the customer', draft?.memo, { placeholder: 'Includes haul-away of the old slab.' }),
    terms: notesField('Terms they are agreeing to', draft?.terms, {
      placeholder: '50% deposit on acceptance. Access to the back gate required.',
    }),
  }
  const lines = documentLines({
    items,
    presets: draft && linesOf(draft, items),
    placeholder: 'What you will do',
    taxRateBp: typed.taxRateBp,
    totals: ({ subtotal, tax, total }) =>
      html`<span>Subtotal <b>${money(subtotal)}</b></span>
        ${tax !== 0 && html`<span>Tax <b>${money(tax)}</b></span>`} <span>Quote total <b>${money(total)}</b></span>`,
  })
  const estimate = () => {
    const { validDays, ...rest } = read(typed)
    return {
      ...rest,
      validUntil: validDays === null ? null : addDays(rest.estimateDate, validDays),
      lines: lines.typed,
    }
  }
  const edit = editing(estimate, { ...typed, validUntil: typed.validDays, lines })
  return form({
    title: draft ? `Edit ${draft.number}` : 'New estimate',
    body: html`<div class="row">
        ${typed.customerId} ${typed.estimateDate} ${typed.validDays} ${typed.taxRateBp}
      </div>
      <p class="dim small">Leave the days blank and the quote never expires.</p>
      ${lines}
      <div class="row2">${typed.memo} ${typed.terms}</div>`,
    hint: `${CTRL}+Enter to save`,
    yes: 'Save the quote',
    submit: () =>
      draft
        ? edit.save(({ was, ...patch }) => api('estimates:update', { id: draft.id, patch, was }))
        : api('estimates:create', estimate()),
    done() {
      if (!draft) return 'Quote saved.'
      const isSameDay = typed.estimateDate.value === draft.estimate_date
      return `Quote corrected. Its number ${isSameDay ? 'and date are' : 'is'} unchanged.`
    },
  })
}
estimateForm.comesTo = 'estimates:update' as const

const daysHeld = ({ estimate_date, valid_until }: EstimateView): number | null =>
  valid_until === null ? null : daysBetween(estimate_date, valid_until)

/** The lines of the draft. A line keeps its item unless that is no longer sold. */
const linesOf = ({ lines }: EstimateView, items: DocumentForm['items'] = []): DocumentForm['presets'] =>
  lines.map((line) => ({
    itemCode: items.find(({ id }) => id === line.item_id)?.code,
    description: line.description,
    qty: line.qty_milli,
    unitPrice: line.unit_price_cents,
    taxable: line.taxable === 1,
    revenueAccountCode: line.account_code,
    accountName: line.account_name,
  }))
