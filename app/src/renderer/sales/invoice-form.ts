/** The dialog for a new invoice, which is saved as a draft or issued directly. */
import { customerField, customersToChoose } from '../customers'
import {
  actions,
  api,
  CTRL,
  documentDate,
  form,
  html,
  inTheFolder,
  money,
  notesField,
  read,
  textField,
  type Word,
} from '../frame'
import { askOfCounted } from '../trade/counted-goods'
import { documentLines } from './document-lines'
import { senderToAsk } from './sender'
import { taxRateField } from './tax-rate'

export async function invoiceForm(): Promise<void> {
  const [customers, items] = [await customersToChoose(), await api('items:list')]
  if (!customers.length) return
  const next = await api('invoices:next')
  const number = textField('Number', next)
  const customerId = customerField(customers)
  const typed = {
    customerId,
    issueDate: documentDate('Issue date'),
    taxRateBp: await taxRateField(() => customerId.valueIfAny),
    memo: notesField('Memo on the invoice'),
  }
  const lines = documentLines({
    items,
    placeholder: 'What you did',
    taxRateBp: typed.taxRateBp,
    totals: ({ subtotal, tax, total }) =>
      html`<span>Subtotal <b>${money(subtotal)}</b></span><span>Tax <b>${money(tax)}</b></span>
        <span>Total <b>${money(total)}</b></span>`,
  })
  const sender = await senderToAsk()
  const write = async (issue: boolean) => {
    await sender?.save()
    // The proposed number may have gone to an invoice that somebody else wrote meanwhile.
    const chosen = number.value === next ? null : number.value
    return api('invoices:create', { ...read(typed), number: chosen, lines: lines.typed, issue })
  }
  await form({
    title: 'New invoice',
    body: html`<div class="row">${typed.customerId} ${number} ${typed.issueDate} ${typed.taxRateBp}</div>
      ${lines} ${typed.memo} ${sender?.fields}`,
    hint: `${CTRL}+Enter to issue`,
    also: { 'Save draft': { submit: () => write(false), done: 'Draft saved.' } },
    yes: 'Issue and save PDF',
    async submit() {
      const items = lines.typed.map(({ itemCode }) => itemCode)
      await askOfCounted('invoices:counted', { date: typed.issueDate.value, items })
      return write(true)
    },
    done: filed,
  })
}
invoiceForm.comesTo = 'invoices:create' as const

actions.invoiceForm = invoiceForm

/** Saves the page of an invoice that was just issued, and returns the notice. A failure does not undo the issuing. */
export async function filed(id: number): Promise<Word> {
  try {
    const { relPath } = await api('invoices:savePdf', { id })
    return await withWarnings(id, `Issued. PDF saved to ${inTheFolder(relPath)}`)
  } catch (failure) {
    return { warning: `Issued, but its PDF could not be saved: ${(failure as Error).message}` }
  }
}

/** Adds what there is to warn of: goods that were not in stock, or another invoice that seems to be the same. */
export async function withWarnings(id: number, word: string): Promise<Word> {
  const { warnings } = await api('invoices:check', { id })
  return warnings.length ? { warning: [word.replace(/[^.]$/, '$&.'), ...warnings].join(' ') } : word
}
