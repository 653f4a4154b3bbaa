/** The dialog that invoices one stage of a quoted job, or an amount that was never in the plan. */
import type { ProgressView } from '../../core/quotes/progress'
import type { StageView } from '../../core/quotes/stages'
import { amountInput, centsOf, field, html, modal, note, onClick, run, textInput, value } from '../frame'
import { dueDate, invoiceDate, issueChoice, readDates, readIssue, showNewInvoice } from './invoicing'

/** `goBack` leads to where the job stands. */
export function billForm(
  { estimateId, number, remaining }: ProgressView,
  goBack: () => Promise<void>,
  stage?: StageView,
): void {
  modal(
    stage ? `Invoice "${stage.name}"` : `Bill an amount against ${number}`,
    html`<div class="row3">
        ${invoiceDate()} ${field('Amount, before tax', amountInput('blAmount', stage?.planned ?? remaining))} ${dueDate()}
      </div>
      ${field('What it says on the invoice', textInput('blWords', stage?.name, { placeholder: 'Stage 2: rough-in' }))}
      ${issueChoice()}
      ${note(
        'The amount is split across the same revenue accounts as the quote, in proportion, so a job that is half labour and half materials stays that way on the profit and loss. Tax follows the quote’s own taxable and exempt split.',
      )}`,
    html`<button class="btn" data-close>Close</button>
      <button class="btn" id="blBack">Back</button>
      <button class="btn primary" id="blCreate">Create the invoice</button>`,
  )
  onClick('#blBack', goBack)
  onClick('#blCreate', async () => {
    const issue = readIssue()
    const { invoiceId, warnings } = await run('progress:bill', {
      estimateId,
      stageId: stage?.id,
      // Left blank, a stage is billed as it was planned.
      amount: value('#blAmount') ? (centsOf('#blAmount') ?? 0) : null,
      description: value('#blWords') || null,
      ...readDates(),
      issue,
    })
    showNewInvoice(invoiceId, issue, warnings)
  })
}
