/** Shows how far an invoice or a bill is paid, and the credit that was used for it. */
import type { AppliedCredit } from '../../core/trade/credits'
import type { Settlement } from '../../core/trade/settling'
import {
  balanceStrip,
  button,
  type Dialog,
  html,
  type Markup,
  money,
  note,
  opens,
  panel,
  pill,
  type Tone,
  table,
  tagged,
  today,
} from '../frame'

interface Settled {
  status: string
  derivedStatus: string
  totals: Settlement
}

/** The amount that is still owed; 0 for a void document. */
export const owedOn = ({ status, totals }: Pick<Settled, 'status' | 'totals'>): number =>
  status === 'void' ? 0 : totals.balance

const TONES: Record<string, Tone | ''> = { draft: '', paid: 'ok', credited: 'ok', 'written off': '', void: 'bad' }

/** The state of a document for lists, and whether it is late. Drafts are not due. */
export function statusPill(document: Settled & { due_date: string }): Markup {
  const { status, derivedStatus, due_date } = document
  const isLate = status !== 'draft' && owedOn(document) > 0 && due_date < today()
  return html`${pill(derivedStatus, TONES[derivedStatus] ?? 'warn')} ${isLate && pill('late', 'bad')}`
}

export function settledStrip(document: Settled): Markup {
  const { totals, derivedStatus } = document
  return balanceStrip(
    totals.balance === 0 ? 'ok' : 'open',
    {
      Paid: money(totals.paid),
      ...(totals.credited > 0 && { Credited: money(totals.credited) }),
      Outstanding: money(owedOn(document)),
    },
    html`Status <b>${derivedStatus}</b>`,
  )
}

export interface Payment {
  id: number
  paid_date: string
  method: string
  reference: string
  amount_cents: number
  voided: number
  mendOn: string
}

interface PaymentWords<Paid extends Payment> {
  heading: 'Into' | 'Out of'
  /** The account that the money went to, or came from. */
  account(payment: Paid): string
  takeBack: Dialog<[payment: Paid]>
}

/** The list of payments; false when there are none. */
export const paymentsOf = <Paid extends Payment>(
  payments: Paid[],
  { heading, account, takeBack }: PaymentWords<Paid>,
): Markup | false =>
  payments.length > 0 &&
  panel(
    'Payments',
    table({
      label: 'Payments',
      rows: payments,
      columns: [
        { head: 'Date', class: 'mono', cell: (payment) => payment.paid_date },
        { head: heading, class: 'dim', cell: account },
        {
          head: 'Method',
          cell: ({ method, reference, voided }) =>
            tagged(`${method} ${reference}`.trim(), voided === 1 && pill('taken back', 'bad')),
        },
        { head: 'Amount', class: 'n', cell: (payment) => money(payment.amount_cents) },
        {
          head: '',
          class: 'acts',
          cell: (payment) => !payment.voided && button('Take back', opens(takeBack, payment), 'sm'),
        },
      ],
    }),
  )

/** The rows for used credit, below the total. `across` is the number of columns before the amount. */
export const creditRows = (
  credits: AppliedCredit[],
  { across, takeOff }: { across: number; takeOff(id: number): Markup },
): Markup[] =>
  credits.map(
    ({ id, credit_number, applied_date, amount_cents }) =>
      html`<tr class="dim">
        <td colspan="${across}">Credit ${credit_number}, set against it on ${applied_date} ${takeOff(id)}</td>
        <td class="n">${money(-amount_cents)}</td>
      </tr>`,
  )

/** Names credit of the same customer or vendor that is still to be used, so that nobody pays what it settles. */
export const unusedCredit = <Credit extends { totals: { remaining: number } }>(
  documentId: number,
  credits: Credit[] | null | undefined,
  nameOf: (credit: Credit) => string,
  setAgainst: Dialog<[credit: Credit, documentId: number]>,
): Markup[] =>
  (credits ?? []).map((credit) =>
    note(
      html`<b>${nameOf(credit)} has ${money(credit.totals.remaining)} left.</b> It can settle this.
        ${button('Set it against this', opens(setAgainst, credit, documentId), 'sm')}`,
    ),
  )

/** Explains that credit has to be taken off before the document is voided. On a void document it would be lost. */
export function creditNote(
  { status, totals, credits }: Settled & { credits: AppliedCredit[] },
  document: 'invoice' | 'bill',
): Markup | false {
  const [credit] = credits
  if (!credit || totals.paid > 0) return false
  return note(
    status === 'void'
      ? html`<b>Credit ${credit.credit_number} is still set against this void ${document}.</b> Press “Take off”, and it can be used again.`
      : html`<b>Credit ${credit.credit_number} is set against this ${document}.</b> To void the ${document}, press “Take off” first.`,
    status === 'void' ? 'warn' : 'plain',
  )
}
