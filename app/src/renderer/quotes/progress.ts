/** Where a quoted job stands: what was agreed, what was billed, and what is left. */
import type { ProgressView } from '../../core/quotes/progress'
import { api, button, card, html, type Markup, modal, money, moneyIfAny, note, panel, pill, table } from '../frame'
import { billForm } from './bill-form'
import { scheduleForm } from './schedule-form'

export const progressForm = (estimateId: number): Promise<void> =>
  modal(async () => {
    const progress = await api('progress:of', { estimateId })
    const { number, stages, invoices, overBilled, scheduleCovers } = progress
    return {
      title: `${number}: billing in stages`,
      body: html`${figures(progress)}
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
            ? panel(
                html`The schedule ${!scheduleCovers && pill('does not add up to the quote', 'warn')}`,
                scheduleOf(progress),
              )
            : note(
                'No schedule yet. Add the stages the customer agreed to, like a deposit or a stage on completion, and each one can be invoiced when it is reached. You can also bill an amount without a stage at all.',
              )
        }
        ${invoices.length > 0 && panel('Invoiced so far', invoicesOf(progress))}`,
      foot: html`<button class="btn" data-close>Close</button>
        ${button(stages.length ? 'Edit the schedule' : 'Set a schedule', () => scheduleForm(progress))}
        ${button('Bill an amount', () => billForm(progress), 'primary')}`,
    }
  })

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

const scheduleOf = (progress: ProgressView): Markup =>
  table({
    label: 'The schedule',
    rows: progress.stages,
    columns: [
      { head: 'Stage', cell: (stage) => stage.name },
      { head: 'When', class: 'dim', cell: (stage) => stage.due_note || '—' },
      { head: 'Planned', class: 'n', cell: (stage) => money(stage.planned) },
      { head: 'Billed', class: 'n', cell: (stage) => moneyIfAny(stage.billed) || '—' },
      {
        head: '',
        class: 'acts',
        cell: (stage) =>
          stage.state === 'billed'
            ? pill('invoiced', 'ok')
            : button('Invoice this', () => billForm(progress, stage), 'sm'),
      },
    ],
  })

const invoicesOf = ({ invoices }: ProgressView): Markup =>
  table({
    label: 'Invoiced so far',
    rows: invoices,
    columns: [
      { head: 'Invoice', class: 'mono', cell: (invoice) => invoice.number },
      { head: 'Date', class: 'mono', cell: (invoice) => invoice.issue_date },
      { head: 'For', cell: ({ stage_name }) => stage_name ?? html`<span class="dim">no stage</span>` },
      { head: 'Amount', class: 'n', cell: (invoice) => money(invoice.net_cents) },
    ],
  })
