/** The dialog for a job that is billed in stages: what was quoted, billed and is left. */
import { sumOf } from '../../core/ledger/money'
import type { ProgressView } from '../../core/quotes/progress'
import type { StageView } from '../../core/quotes/stages'
import {
  api,
  button,
  card,
  html,
  type Markup,
  modal,
  money,
  moneyIfAny,
  note,
  opens,
  panel,
  pill,
  table,
  tagged,
} from '../frame'
import { DOCUMENT_PILL } from '../trade/labels'
import { billForm } from './bill-form'
import { scheduleForm } from './schedule-form'

/** The amounts billed and left. Voided invoices do not count as billed. */
export function standing({ quoted, billed, voided }: ProgressView) {
  const asked = billed - voided
  return { billed: asked, left: Math.max(0, quoted - asked), excess: Math.max(0, asked - quoted) }
}

export const excessNote = (progress: ProgressView): Markup | false =>
  standing(progress).excess > 0 &&
  note(
    html`<b>This job has been billed past its quote.</b> That is allowed (a variation nobody wrote down is the usual
      reason), but it is worth knowing before the customer finds out.`,
    'warn',
  )

export const progressForm = (estimateId: number): Promise<void> =>
  modal(async () => {
    const progress = await api('progress:of', { estimateId })
    const { number, stages, invoices, scheduleCovers } = progress
    return {
      title: `${number}: billing in stages`,
      body: html`${figures(progress)} ${excessNote(progress)}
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
      buttons: html`${button(stages.length ? 'Edit the schedule' : 'Set a schedule', opens(scheduleForm, progress))}
        ${button('Bill an amount', opens(billForm, progress, { amountCents: standing(progress).left }), 'primary')}`,
    }
  })
progressForm.comesTo = 'progress:of' as const

const figures = (progress: ProgressView): Markup => {
  const { quoted } = progress
  const { billed, left, excess } = standing(progress)
  const percent = quoted > 0 ? Math.min(100, Math.round((billed / quoted) * 100)) : 0
  return html`<div class="cards">
    ${card('Quoted', money(quoted), 'before tax')}
    ${card('Billed', money(billed), `${percent}% of the quote`)}
    ${
      excess > 0
        ? card('Over the quote', money(excess), 'more than was quoted')
        : card('Left to bill', money(left), 'still to invoice')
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
      { head: '', class: 'acts', cell: (stage) => stepOf(stage, progress) },
    ],
  })

/** The button or state of a stage. If its invoice was voided, the amount can be billed again as an extra invoice. */
function stepOf({ id, name, state, planned, billed, invoiceId }: StageView, progress: ProgressView): Markup {
  if (state === 'waiting') {
    const amountCents = lastOpenCents(progress) ?? planned
    const about = amountCents !== planned && `All that is left of the quote. ${money(planned)} was planned.`
    return button('Invoice this', opens(billForm, progress, { stageId: id, name, amountCents, about }), 'sm')
  }
  const invoice = progress.invoices.find((each) => each.invoice_id === invoiceId)
  if (invoice?.status !== 'void') return pill('invoiced', 'ok')
  // The amounts planned for the other stages are not available for this one.
  const waitingCents = sumOf(progress.stages, (each) => (each.state === 'waiting' ? each.planned : 0))
  const amountCents = Math.min(billed, standing(progress).left - waitingCents)
  return html`${pill(`${invoice.number} is void`, 'bad')}
    ${amountCents > 0 && button('Bill it again', opens(billForm, progress, { name, amountCents }), 'sm')}`
}

/**
 * What the last open stage has to bring if the stages are meant to cover the quote. This differs from the plan if the
 * quote was changed after an earlier stage had been invoiced. Null while others are open, or an invoice is void.
 */
function lastOpenCents(progress: ProgressView): number | null {
  const open = progress.stages.filter(({ state }) => state === 'waiting')
  // Each percentage may be rounded by a part of a cent.
  const isWhole = Math.abs(progress.planned - progress.quoted) < progress.stages.length
  const isRest = open.length === 1 && isWhole && progress.voided === 0
  return (isRest && standing(progress).left) || null
}

const invoicesOf = ({ invoices }: ProgressView): Markup =>
  table({
    label: 'Invoiced so far',
    rows: invoices,
    columns: [
      {
        head: 'Invoice',
        class: 'mono',
        cell: ({ number, status }) => tagged(number, status !== 'issued' && pill(status, DOCUMENT_PILL[status])),
      },
      { head: 'Date', class: 'mono', cell: (invoice) => invoice.issue_date },
      { head: 'For', cell: ({ stage_name }) => stage_name ?? html`<span class="dim">no stage</span>` },
      { head: 'Amount', class: 'n', cell: (invoice) => money(invoice.net_cents) },
    ],
  })
