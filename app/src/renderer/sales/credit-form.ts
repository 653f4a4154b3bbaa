/** The dialog for a credit note to a customer, or for writing off what a customer will never pay. */
import { customerField, customersToChoose } from '../customers'
import {
  actions,
  api,
  CTRL,
  documentDate,
  form,
  html,
  live,
  money,
  note,
  plainName,
  read,
  selectField,
  textField,
} from '../frame'
import { showCredit } from './credit-view'
import { documentLines } from './document-lines'
import { taxRateField } from './tax-rate'

const kinds = () => [
  { value: 'credit' as const, words: 'A return, an overcharge or a refund (reverses the sale)' },
  { value: 'writeoff' as const, words: `They are never going to pay (write it off to ${plainName('badDebts')})` },
]

const EXPLANATIONS = {
  credit:
    () => html`<b>This reverses the sale.</b> Revenue comes back out and so does the sales tax, and the credit sits in
    ${plainName('receivables')} until you set it against an invoice or hand the money back.`,
  writeoff: () => html`<b>A write-off is not a credit note.</b> The revenue was earned (the work was done and the sale
    happened), so this debits ${plainName('badDebts')} and leaves revenue alone. Reducing revenue instead would make a bad year look like
    a quiet one. Sales tax is left alone too: tax already remitted on an invoice that went bad may be recoverable, but
    that is a claim on a return rather than an entry here.`,
}

export async function creditForm(): Promise<void> {
  const [customers, items] = [await customersToChoose(), await api('items:list')]
  if (!customers.length) return
  const hasGoods = items.some(({ tracked }) => tracked)
  const kind = selectField('What kind', kinds())
  const customerId = customerField(customers)
  const isWriteOff = () => kind.value === 'writeoff'
  const typed = {
    kind,
    customerId,
    memoDate: documentDate('Date'),
    taxRateBp: await taxRateField(() => customerId.valueIfAny, { blank: 0, disabled: isWriteOff }),
    reason: textField('Why, in your own words', '', { placeholder: 'Returned a damaged sod pallet' }),
  }
  const lines = documentLines({
    items,
    placeholder: 'What is being credited',
    taxRateBp: typed.taxRateBp,
    goesTo: () => (isWriteOff() ? `goes to ${plainName('badDebts')}` : null),
    totals: ({ subtotal, tax, total }) =>
      html`<span>Subtotal <b>${money(subtotal)}</b></span>
        ${tax !== 0 && html`<span>Tax <b>${money(tax)}</b></span>`} <span>Credit <b>${money(total)}</b></span>`,
  })
  const write = (issue: boolean) => {
    const asked = read(typed)
    // Writing off an invoice does not change the sales tax.
    return api('credits:create', { ...asked, ...(isWriteOff() && { taxRateBp: 0 }), lines: lines.typed, issue })
  }
  const id = await form({
    title: 'Credit note to a customer',
    body: html`<div class="row">${typed.customerId} ${typed.memoDate} ${typed.taxRateBp}</div>
      <div class="row2">${typed.kind} ${typed.reason}</div>
      ${lines}
      ${live(() =>
        note(
          html`${EXPLANATIONS[kind.value]()}
            ${hasGoods && !isWriteOff() && 'It moves no goods: choose the item that came back, and you are led to counting it.'}`,
        ),
      )}`,
    hint: `${CTRL}+Enter to issue`,
    also: { 'Save as a draft': { submit: () => write(false), done: 'Saved as a draft. Nothing posted.' } },
    yes: 'Issue it',
    submit: () => write(true),
    done: 'Issued and posted.',
  })
  if (!id) return
  const returned = isWriteOff() ? [] : lines.typed.map(({ itemCode }) => itemCode)
  await actions.countGoods(
    items.filter(({ code, tracked }) => tracked && returned.includes(code)),
    'A credit note moves no goods. If any of these came back, count them: then they are on the shelf again.',
    { date: typed.memoDate.value, reason: typed.reason.value, cameBack: true },
  )
  await showCredit(id)
}
creditForm.comesTo = 'credits:create' as const
