/** What is asked and shown wherever a quote or an order turns into an invoice. */
import {
  actions,
  dateIfAny,
  dateInput,
  dateOf,
  field,
  finishOn,
  html,
  type Markup,
  select,
  today,
  value,
} from '../frame'

export const invoiceDate = (caption = 'Invoice date'): Markup => field(caption, dateInput('inDate', today()))

export const dueDate = (caption = 'Due date'): Markup =>
  field(caption, dateInput('inDue', '', { placeholder: "customer's terms" }))

export const readDates = () => ({ issueDate: dateOf('#inDate'), dueDate: dateIfAny('#inDue') })

export const issueChoice = (): Markup =>
  html`${field(
    'Issue it straight away',
    select('inIssue', [
      { value: '', words: 'No, leave it as a draft (nothing posts)' },
      { value: 'yes', words: 'Yes, post it to the books now' },
    ]),
  )}`

export const readIssue = (): boolean => value('#inIssue') === 'yes'

/** Ends on the new invoice. What the engine has to say about it goes before the usual word. */
export function showNewInvoice(id: number, isIssued: boolean, warnings: string[] = []): void {
  const words = isIssued ? 'Invoiced and posted.' : 'Draft invoice created. Nothing posted yet.'
  finishOn('invoices', warnings.join(' ') || words, warnings.length > 0)
  actions.showInvoice?.(id)
}
