/** The dialog that writes a quote, or corrects one that is still a draft. */
import { daysBetween } from '../../core/dates'
import type { EstimateView } from '../../core/quotes/estimates'
import {
  api,
  closeModal,
  dateInput,
  dateOf,
  field,
  finishWith,
  html,
  modal,
  money,
  need,
  onClick,
  run,
  state,
  textInput,
  today,
  value,
} from '../frame'
import { chosenCustomer, customerField, customersToChoose } from '../sales/customers'
import { drawLines, type LinesForm, type TypedLine } from '../sales/line-editor'

/** `showSaved` is what the dialog ends on. */
export async function estimateForm(showSaved: (id: number) => Promise<void>, draft?: EstimateView): Promise<void> {
  const [customers, items] = await Promise.all([customersToChoose(), api('items:list')])
  if (!customers) return
  modal(
    draft ? `Edit ${draft.number}` : 'New estimate',
    html`<div class="quote-head">
        ${customerField(customers, draft?.customer_id)}
        ${field('Date', dateInput('esDate', draft?.estimate_date ?? today()))}
        ${field('Price holds for, days', textInput('esDays', draft ? daysHeld(draft) : '30', { class: 'num' }))}
        ${field('Sales tax %', textInput('esTax', String((draft?.tax_rate_bp ?? 0) / 100), { class: 'num' }))}
      </div>
      <p class="dim small">Leave the days blank and the quote never expires.</p>
      <div id="esLines"></div>
      <div class="row2">
        ${field('Note to the customer', html`<textarea id="esMemo" placeholder="Includes haul-away of the old slab.">${draft?.memo}</textarea>`)}
        ${field('Terms they are agreeing to', html`<textarea id="esTerms" placeholder="50% deposit on acceptance. Access to the back gate required.">${draft?.terms}</textarea>`)}
      </div>`,
    html`<span class="left">Ctrl+Enter to save</span>
      <button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="esSave">Save the quote</button>`,
  )
  const readLines = drawLines(need('#esLines'), {
    items,
    lines: draft && linesOf(draft, items),
    placeholder: 'What you will do',
    taxField: '#esTax',
    totals: ({ subtotal, tax, total }) =>
      html`<span>Subtotal <b>${money(subtotal)}</b></span>
        ${tax !== 0 && html`<span>Tax <b>${money(tax)}</b></span>`} <span>Quote total <b>${money(total)}</b></span>`,
  })
  onClick('#esSave', async () => {
    const estimate = {
      customerId: chosenCustomer(),
      estimateDate: dateOf('#esDate'),
      // The days decide, also where an earlier last day stands.
      validUntil: null,
      // The engine refuses 0 days, and with it what is no number.
      validDays: value('#esDays') ? Number(value('#esDays')) || 0 : null,
      memo: value('#esMemo'),
      terms: value('#esTerms'),
      ...readLines(),
    }
    const id = draft
      ? await run('estimates:update', { id: draft.id, patch: estimate })
      : await run('estimates:create', estimate)
    // Gone before anything else can fail: a second press would write a second quote.
    closeModal()
    const words = draft ? 'Quote corrected. Its number and date are unchanged.' : 'Quote saved.'
    await finishWith(showSaved, id, words)
  })
}

const daysHeld = ({ estimate_date, valid_until }: EstimateView): string =>
  valid_until === null ? '' : String(daysBetween(estimate_date, valid_until) ?? '')

/** A line keeps its item for as long as that is sold. */
const linesOf = ({ lines }: EstimateView, items: LinesForm['items']): Partial<TypedLine>[] =>
  lines.map((line) => ({
    itemCode: items.find(({ id }) => id === line.item_id)?.code,
    description: line.description,
    qty: line.qty_milli,
    unitPrice: line.unit_price_cents,
    taxable: line.taxable === 1,
    revenueAccountCode: state.accounts.find(({ id }) => id === line.revenue_account_id)?.code,
  }))
