/**
 * Everything that a room's screens and dialogs are made of, behind one import. A room lives in a folder of its own and
 * joins by one line in rooms.ts.
 *
 * A screen registers its routine. It asks for all it shows each time it is drawn:
 *
 *     screens.journal = async () => {
 *       const page = newPage() // first of all, before anything is awaited
 *       const entries = await api('entries:list')
 *       page.draw(html`<section class="panel" id="entries"></section>`, html`<button class="btn primary" id="newEntry">New entry</button>`)
 *       onClick('#newEntry', () => entryForm())
 *       drawList(need('#entries'), {
 *         label: 'Journal entries',
 *         rows: entries,
 *         columns: [
 *           { head: 'Date', class: 'mono', cell: (entry) => entry.entry_date },
 *           { head: 'Memo', cell: (entry) => entry.memo },
 *           { head: 'Amount', class: 'n', cell: (entry) => money(entry.total_cents) },
 *         ],
 *         open: (entry) => showEntry(entry.id),
 *       })
 *     }
 *
 * A dialog opens the one sheet. Enter presses its primary button, and a button at work takes no second press:
 *
 *     export function paymentForm({ id, number, totals }: InvoiceView): void {
 *       modal(
 *         `Payment on ${number}`,
 *         html`${field('Date', dateInput('pyDate', today()))} ${field('Amount', amountInput('pyAmount', totals.balance))}`,
 *         html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="pyRecord">Record</button>`,
 *       )
 *       onClick('#pyRecord', async () => {
 *         await run('invoices:payment', { invoiceId: id, date: dateOf('#pyDate'), amount: centsOf('#pyAmount') ?? 0 })
 *         finishOn('invoices', 'Payment recorded.')
 *       })
 *     }
 *
 * What other rooms open is registered in `actions`. What only the frame itself needs is not exported here.
 */

export { today } from '../core/dates'
export { esc, html, type Markup } from '../core/html'
export { api, run } from './bridge'
export { accountCombo, combo } from './combo'
export { setCompany } from './company'
export { closeModal, modal } from './dialog'
export { $, $$, checked, draw, need, onChange, onClick, value, whileBusy } from './dom'
export {
  amountInput,
  byCode,
  byId,
  type Choice,
  centsOf,
  checkBox,
  dateIfAny,
  dateInput,
  dateOf,
  field,
  select,
  textInput,
} from './fields'
export { finishOn, finishWith } from './finish'
export {
  acct,
  ago,
  cents,
  counted,
  expandDate,
  money,
  moneyIfAny,
  monthStart,
  parseHours,
  percent,
  qty,
} from './format'
export { icon } from './icons'
export {
  addDays,
  CREDIT_PILL,
  DOW,
  EST_PILL,
  EST_SAYS,
  FREQ_LABEL,
  JOB_PILL,
  KIND_LABEL,
  METHOD_LABEL,
  ordinal,
  PO_SAYS,
  QB_SLOTS,
  ROLE_LIST,
  regularRateCell,
  roleWord,
  SO_PILL,
  size,
  weekOf,
} from './labels'
export { appendLine, goOnWithEnter, lineOf, onRemove, removeButton } from './lines'
export { drawList } from './list'
export { toast } from './notice'
export { newPage, redraw, show } from './page'
export { inParts } from './paging'
export { card, empty, finding, note, pill, sumLine } from './pieces'
export { ask, confirmBox } from './question'
export { type Actions, actions, finders, overview, type ScreenKey, screens, type Waiting } from './screens'
export { accountsOf, bankAccounts, refreshAccounts, state } from './state'
