/** The cheque book, which stands among the bills that it pays: what waits to be printed, and what was written of late. */
import type { Answer } from '../../api'
import {
  api,
  button,
  counted,
  type Drawable,
  html,
  list,
  live,
  type Markup,
  money,
  note,
  panel,
  pill,
  press,
  tagged,
  ticks,
  toast,
} from '../frame'
import { markPrintedForm, voidChequeForm } from './cheque-forms'

type Cheque = Answer<'checks:list'>[number]

const CHEQUES_SHOWN = 15

/** Asks for the cheques, and gives them drawn; nothing when none was ever written. */
export async function chequeBook(): Promise<Drawable> {
  try {
    const [waiting, cheques] = await Promise.all([
      api('checks:list', { status: 'to_print' }),
      api('checks:list', { limit: CHEQUES_SHOWN }),
    ])
    return html`${waiting.length > 0 && waitingPanel(waiting)}
      ${cheques.length > 0 && panel('The cheque book', written(cheques))}`
  } catch (failure) {
    return note(`Could not read the cheque book: ${(failure as Error).message}`, 'bad')
  }
}

function waitingPanel(waiting: Cheque[]): Markup {
  const cheques = ticks(waiting)
  /** From the lowest number to the highest, as they are to come out of the printer. */
  const run = () => cheques.ticked.toReversed()
  return html`<section class="panel">
    <div class="panel-bar"><h3>Waiting to be printed</h3> ${pill(String(waiting.length), 'warn')}</div>
    ${list({
      label: 'Waiting to be printed',
      rows: waiting,
      columns: [
        {
          head: '',
          class: 'state',
          cell: (cheque) => cheques.box(cheque, `${cheque.check_number}, ${money(cheque.amount_cents)}`),
        },
        { head: 'No.', class: 'mono', cell: (cheque) => cheque.check_number },
        { head: 'Date', class: 'mono', cell: (cheque) => cheque.check_date },
        { head: 'Payee', cell: (cheque) => cheque.payee },
        { head: 'Account', class: 'code', cell: (cheque) => cheque.bank_code, isSpare: true },
        { head: 'Amount', class: 'n', cell: (cheque) => money(cheque.amount_cents) },
      ],
    })}
    <div class="panel-foot">
      ${live(() => {
        const { length } = cheques.ticked
        const total = cheques.ticked.reduce((sum, { amount_cents }) => sum + amount_cents, 0)
        const waits = !length && 'disabled'
        return html`<span role="status">${length ? `${length} selected, ${money(total)}` : 'nothing ticked'}</span>
          <span class="grow"></span>
          <button class="btn" ${waits} ${press(() => markPrintedForm(run()))}>Mark as printed</button>
          <button class="btn primary" ${waits} ${press(() => print(run()))}>Print them</button>`
      })}
    </div>
  </section>`
}

async function print(run: Cheque[]): Promise<void> {
  const { relPath, count } = await api('checks:print', { ids: run.map(({ id }) => id), open: true })
  toast(`${counted(count, 'cheque')} written to ${relPath}. Check the alignment before marking them printed.`)
}

const STATES = { to_print: 'to print', printed: 'printed', void: 'void' }

const written = (cheques: Cheque[]): Markup =>
  list({
    label: 'The cheque book',
    rows: cheques,
    columns: [
      { head: 'No.', class: 'mono', cell: (cheque) => faded(cheque, cheque.check_number) },
      { head: 'Date', class: 'mono', cell: (cheque) => faded(cheque, cheque.check_date) },
      {
        head: 'Payee',
        cell: (cheque) => tagged(faded(cheque, cheque.payee), cheque.status === 'void' && pill('void', 'bad')),
      },
      { head: 'State', class: 'state', cell: (cheque) => faded(cheque, STATES[cheque.status]) },
      { head: 'Amount', class: 'n', cell: (cheque) => faded(cheque, money(cheque.amount_cents)) },
      {
        head: '',
        class: 'acts',
        cell: (cheque) => cheque.status !== 'void' && button('Void', () => voidChequeForm(cheque), 'sm'),
      },
    ],
  })

const faded = ({ status }: Cheque, shown: Drawable): Drawable =>
  status === 'void' ? html`<span class="dim">${shown}</span>` : shown
