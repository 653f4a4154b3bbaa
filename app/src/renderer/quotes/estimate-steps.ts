/** The small dialogs between a quote and its end: it is pulled back, turned down, or turned into its invoice. */
import type { EstimateView } from '../../core/quotes/estimates'
import { api, field, finishOn, html, modal, money, note, onClick, run, textInput, today, value } from '../frame'
import { dueDate, invoiceDate, issueChoice, readDates, readIssue, showNewInvoice } from './invoicing'

/** `edit` opens the quote once it is a draft again. */
export function reviseForm(
  { id, number, customer_name }: EstimateView,
  edit: (draft: EstimateView) => Promise<void>,
): void {
  modal(
    `Pull ${number} back`,
    html`<div class="narrow">
      <p>
        This returns the quote to a draft so it can be corrected. Its number and the date it was written are kept.
      </p>
      ${note(
        html`<b>${customer_name} already has a copy of this quote.</b> Whatever you change here, they are still looking at
          the old figures until you send it again.`,
        'warn',
      )}
    </div>`,
    html`<button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="rvPull">Pull it back and edit</button>`,
  )
  onClick('#rvPull', async () => {
    await run('estimates:revise', { estimateId: id })
    const draft = await api('estimates:get', { id })
    if (draft) await edit(draft)
  })
}

export function declineForm({ id, number }: EstimateView): void {
  modal(
    `${number} was turned down`,
    html`<div class="narrow">
      ${field('Why?', textInput('dcReason', '', { placeholder: 'Went with someone cheaper' }))}
      ${note(
        'Three months of “too expensive” and three months of “went with someone sooner” are two different problems to fix. Nobody writes it down unless they are asked at the moment it happens.',
      )}
    </div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="dcRecord">Record it</button>`,
  )
  onClick('#dcRecord', async () => {
    await run('estimates:decide', { estimateId: id, outcome: 'declined', on: today(), reason: value('#dcReason') })
    finishOn('estimates', 'Recorded.')
  })
}

export function convertForm({ id, number, totals }: EstimateView): void {
  modal(
    `Turn ${number} into an invoice`,
    html`<div class="narrow">
      <div class="row2">${invoiceDate()} ${dueDate()}</div>
      ${issueChoice()}
      ${note(
        html`<b>The customer is billed ${money(totals.total)}, what they were quoted,</b> not today's prices, even if a rate
          has gone up since. That is what a quote is.`,
      )}
      ${note('One quote can only ever become one invoice, so this cannot bill the same work twice.', 'plain')}
    </div>`,
    html`<button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="cvCreate">Create the invoice</button>`,
  )
  onClick('#cvCreate', async () => {
    const issue = readIssue()
    showNewInvoice(await run('estimates:convert', { estimateId: id, ...readDates(), issue }), issue)
  })
}
