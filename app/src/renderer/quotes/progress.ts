/** Where a quoted job stands: what was agreed, what was billed, and what is left. Its two forms come back here. */
import type { ProgressView } from '../../core/quotes/progress'
import type { StageView } from '../../core/quotes/stages'
import { card, html, type Markup, modal, money, moneyIfAny, note, onClick, pill, run } from '../frame'
import { billForm } from './bill-form'
import { scheduleForm } from './schedule-form'

export async function progressForm(estimateId: number): Promise<void> {
  const progress = await run('progress:of', { estimateId })
  const { number, stages, invoices, overBilled } = progress
  modal(
    `${number}: billing in stages`,
    html`${figures(progress)}
      ${
        overBilled &&
        note(
          html`<b>This job has been billed past its quote.</b> That is allowed (a variation nobody wrote down is the usual
            reason), but it is worth knowing before the customer finds out.`,
          'warn',
        )
      }
      ${
        stages.length
          ? scheduleOf(progress)
          : note(
              'No schedule yet. Add the stages the customer agreed to, like a deposit or a stage on completion, and each one can be invoiced when it is reached. You can also bill an amount without a stage at all.',
            )
      }
      ${invoices.length > 0 && invoicesOf(progress)}`,
    html`<button class="btn" data-close>Close</button>
      <button class="btn" id="pgSchedule">${stages.length ? 'Edit the schedule' : 'Set a schedule'}</button>
      <button class="btn primary" id="pgBill">Bill an amount</button>`,
  )
  const goBack = () => progressForm(estimateId)
  onClick('#pgSchedule', () => scheduleForm(progress, goBack))
  onClick('#pgBill', () => billForm(progress, goBack))
  onClick('[data-stage]', ({ dataset }) => {
    const stage = stages.find(({ id }) => id === Number(dataset.stage))
    billForm(progress, goBack, stage)
  })
}

const figures = ({ quoted, billed, remaining, variance, overBilled }: ProgressView): Markup => {
  const percent = quoted > 0 ? Math.min(100, Math.round((billed / quoted) * 100)) : 0
  return html`<div class="cards">
    ${card('Quoted', money(quoted), 'before tax')}
    ${card('Billed', money(billed), `${percent}% of the quote`)}
    ${
      overBilled
        ? card('Over the quote', money(variance), 'more than was quoted')
        : card('Left to bill', money(remaining), 'still to invoice')
    }
  </div>`
}

const scheduleOf = ({ stages, scheduleCovers }: ProgressView): Markup => html`<section class="panel">
  <h3>The schedule ${!scheduleCovers && pill('does not add up to the quote', 'warn')}</h3>
  <table aria-label="The schedule">
    <thead>
      <tr><th>Stage</th><th>When</th><th class="n">Planned</th><th class="n">Billed</th><td></td></tr>
    </thead>
    <tbody>${stages.map(stageRow)}</tbody>
  </table>
</section>`

const stageRow = ({ id, name, due_note, planned, billed, state }: StageView): Markup => html`<tr>
  <td>${name}</td>
  <td class="dim">${due_note || '—'}</td>
  <td class="n">${money(planned)}</td>
  <td class="n">${moneyIfAny(billed) || '—'}</td>
  <td class="acts">
    ${state === 'billed' ? pill('invoiced', 'ok') : html`<button class="btn sm" data-stage="${id}">Invoice this</button>`}
  </td>
</tr>`

const invoicesOf = ({ invoices }: ProgressView): Markup => html`<section class="panel">
  <h3>Invoiced so far</h3>
  <table aria-label="Invoiced so far">
    <thead><tr><th>Invoice</th><th>Date</th><th>For</th><th class="n">Amount</th></tr></thead>
    <tbody>
      ${invoices.map(
        (invoice) => html`<tr>
          <td class="mono">${invoice.number}</td>
          <td class="mono">${invoice.issue_date}</td>
          <td class="${!invoice.stage_name && 'dim'}">${invoice.stage_name ?? 'no stage'}</td>
          <td class="n">${money(invoice.net_cents)}</td>
        </tr>`,
      )}
    </tbody>
  </table>
</section>`
