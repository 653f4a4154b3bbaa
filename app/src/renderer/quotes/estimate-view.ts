/** One quote seen whole, with the steps of its life. */
import type { EstimateView } from '../../core/quotes/estimates'
import {
  api,
  card,
  EST_SAYS,
  finishOn,
  html,
  type Markup,
  modal,
  money,
  note,
  onClick,
  percent,
  run,
  toast,
  today,
} from '../frame'
import { estimateForm } from './estimate-form'
import { convertForm, declineForm, reviseForm } from './estimate-steps'
import { progressForm } from './progress'

type Step = (estimate: EstimateView) => unknown

/** What is asked about a quote in each state, and the answers to it. */
const QUESTIONS: { [State in EstimateView['derivedStatus']]?: { question: string; answers: Record<string, Step> } } = {
  draft: { question: 'Has it gone out?', answers: { 'They said no': declineForm, 'Mark as sent': markAsSent } },
  sent: { question: 'What did they say?', answers: { 'They said no': declineForm, 'They said yes': markAsWon } },
  expired: { question: 'Did they ever answer?', answers: { 'They said no': declineForm, 'They said yes': markAsWon } },
  declined: { question: 'Have they changed their mind?', answers: { 'Put back in play': putBack } },
}

export async function showEstimate(id: number): Promise<void> {
  const estimate = await api('estimates:get', { id })
  if (!estimate) {
    toast('That estimate is gone.', true)
    return
  }
  const { number, customer_name, derivedStatus } = estimate
  const asked = QUESTIONS[derivedStatus]
  const isDraft = derivedStatus === 'draft'
  const isOpen = derivedStatus !== 'converted'
  modal(
    `${number} · ${customer_name}`,
    html`${figures(estimate)}
      ${
        asked &&
        html`<div class="rp-bar">
          <span class="grow">${asked.question}</span>
          ${Object.keys(asked.answers).map((words) => html`<button class="btn" data-answer="${words}">${words}</button>`)}
        </div>`
      }
      ${linesOf(estimate)} ${notesOn(estimate)}`,
    html`<button class="btn" data-close>Close</button>
      <button class="btn" id="esPdf">Save the PDF</button>
      ${isDraft && html`<button class="btn" id="esEdit">Edit</button>`}
      ${isOpen && !isDraft && html`<button class="btn" id="esRevise">Pull back and revise</button>`}
      ${isOpen && html`<button class="btn" id="esStages">Bill in stages</button>`}
      ${isOpen && html`<button class="btn primary" id="esConvert">Turn into an invoice</button>`}`,
  )
  onClick('[data-answer]', ({ dataset }) => asked?.answers[dataset.answer ?? '']?.(estimate))
  const edit = (draft: EstimateView) => estimateForm(showEstimate, draft)
  onClick('#esEdit', () => edit(estimate))
  onClick('#esRevise', () => reviseForm(estimate, edit))
  onClick('#esStages', () => progressForm(estimate.id))
  onClick('#esConvert', () => convertForm(estimate))
  onClick('#esPdf', async () => {
    const { relPath } = await run('estimates:savePdf', { id, open: true })
    toast(`Saved to ${relPath}.`)
  })
}

async function markAsSent({ id }: EstimateView): Promise<void> {
  await run('estimates:send', { estimateId: id, on: today() })
  finishOn('estimates', 'Marked as sent.')
}

async function markAsWon({ id }: EstimateView): Promise<void> {
  await run('estimates:decide', { estimateId: id, outcome: 'accepted', on: today() })
  finishOn('estimates', 'Marked as won.')
}

async function putBack({ id }: EstimateView): Promise<void> {
  await run('estimates:reopen', { estimateId: id })
  finishOn('estimates', 'Back in play.')
}

const figures = (estimate: EstimateView): Markup => {
  const { totals, derivedStatus, estimate_date, valid_until, invoice_number, converted_at } = estimate
  return html`<div class="cards">
    ${card('Quote total', money(totals.total), EST_SAYS[derivedStatus] ?? derivedStatus)}
    ${card('Dated', estimate_date, valid_until ? `good until ${valid_until}` : 'no expiry')}
    ${invoice_number && card('Invoiced as', invoice_number, `on ${converted_at}`)}
  </div>`
}

const linesOf = ({ lines, totals, tax_rate_bp }: EstimateView): Markup => html`<section class="panel">
  <table aria-label="Lines">
    <thead>
      <tr><th>Description</th><th class="n">Qty</th><th class="n">Rate</th><th class="n">Amount</th><th>Tax</th></tr>
    </thead>
    <tbody>
      ${lines.map(
        (line) => html`<tr>
          <td>${line.description}</td>
          <td class="n">${(line.qty_milli / 1000).toLocaleString('en-US')}</td>
          <td class="n">${money(line.unit_price_cents)}</td>
          <td class="n">${money(line.amount_cents)}</td>
          <td class="dim">${line.taxable ? 'yes' : 'no'}</td>
        </tr>`,
      )}
    </tbody>
    <tfoot>
      ${sum('Subtotal', totals.subtotal, 'part')}
      ${totals.exemptBase !== 0 && sum('of which exempt', totals.exemptBase, 'part')}
      ${totals.tax !== 0 && sum(`Sales tax ${percent(tax_rate_bp)}`, totals.tax, 'part')}
      ${sum('Total', totals.total)}
    </tfoot>
  </table>
</section>`

const sum = (words: string, amountCents: number, kind = ''): Markup =>
  html`<tr class="${kind}"><td colspan="3">${words}</td><td class="n">${money(amountCents)}</td><td></td></tr>`

const notesOn = ({ memo, terms, decline_reason, derivedStatus, valid_until }: EstimateView): Markup => html`
  ${memo && note(html`<span class="text">${memo}</span>`, 'plain')}
  ${terms && note(html`<b>Terms.</b> <span class="text">${terms}</span>`, 'plain')}
  ${decline_reason && note(html`<b>Turned down:</b> ${decline_reason}`, 'bad')}
  ${
    derivedStatus === 'expired' &&
    note(
      html`<b>This expired on ${valid_until}.</b> It can still be invoiced, but the price on it is no longer one you
        promised.`,
      'warn',
    )
  }
  ${note('Nothing on this quote has touched the books.')}`
