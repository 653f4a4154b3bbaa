/** The dialogs that void a payment or a refund, for example one that was recorded with a wrong amount. */
import { form, html, mendingDate, money } from '../frame'
import type { Payment } from './settled'

export interface Refund {
  id: number
  refund_date: string
  amount_cents: number
  voided: number
  mendOn: string
}

type Submit = (taken: { id: number; date: string }) => Promise<number>

export const takeBackPayment = (payment: Payment, document: 'invoice' | 'bill', submit: Submit): Promise<void> =>
  takeBack({ ...payment, dated: payment.paid_date }, `The ${document} is owed again.`, {
    what: 'payment',
    submit,
    also: document === 'bill' && 'If one row from the bank has paid other bills too, they are as well.',
  })

export const takeBackRefund = (refund: Refund, submit: Submit): Promise<void> =>
  takeBack({ ...refund, dated: refund.refund_date }, 'The credit can be used again.', { what: 'refund', submit })

async function takeBack(
  { id, amount_cents, dated, mendOn }: Pick<Refund, 'id' | 'amount_cents' | 'mendOn'> & { dated: string },
  effect: string,
  { what, submit, also }: { what: string; submit: Submit; also?: string | false },
): Promise<void> {
  const date = await mendingDate(dated, mendOn)
  await form({
    title: `Take back the ${what} of ${money(amount_cents)}`,
    body: html`<p>${effect} ${also} No money moves: this only puts the books right. If the bank took it back later, as with a check
        that bounced, type that day.</p>
      ${date}`,
    yes: 'Take it back',
    isDanger: true,
    submit: () => submit({ id, date: date.value }),
    done: `Taken back. ${effect}`,
  })
}
