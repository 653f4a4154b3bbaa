/** The dialog that begins a pay run. */
import type { Remit } from '../../core/payroll/pay-runs'
import { addDays, api, type Choice, dateField, form, html, note, read, selectField, textField, today } from '../frame'

const REMITS: Choice<Remit>[] = [
  { value: 'provider', words: 'My payroll provider does (they debit one amount and remit it)' },
  { value: 'self', words: 'I do (hold the tax on the balance sheet until I deposit it)' },
]

/** Comes back with the new run, or with null when it was left. */
export function payRunForm(): Promise<number | null> {
  const typed = {
    periodStart: dateField('Period from', addDays(today(), -6)),
    periodEnd: dateField('to'),
    payDate: dateField('Pay date'),
    remit: selectField('Who sends the tax to the government', REMITS),
    memo: textField('Note', '', { placeholder: `Week ending ${today()}` }),
  }
  return form({
    title: 'New pay run',
    body: html`<div class="row3">${typed.periodStart} ${typed.periodEnd} ${typed.payDate}</div>
      ${typed.remit} ${typed.memo}
      ${note(
        'Overtime is counted by workweek, not by pay period: fifty hours one week and thirty the next is ten hours of overtime, however the eighty looks on the cheque. A period longer than a week gets a column per week.',
      )}`,
    yes: 'Start',
    submit: () => api('payrun:create', read(typed)),
    done: 'Pay run started.',
  })
}
