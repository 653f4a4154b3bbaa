/** The dialogs for a new pay run, and for the pay date of one that waits. */
import type { PayRun, Remit } from '../../core/payroll/pay/pay-runs'
import {
  addDays,
  api,
  type Choice,
  dateField,
  documentDate,
  editing,
  form,
  html,
  note,
  read,
  selectField,
  textField,
  today,
} from '../frame'
import { nextPeriod } from './next-period'

const REMITS: Choice<Remit>[] = [
  { value: 'provider', words: 'My payroll provider does (they debit one amount and remit it)' },
  { value: 'self', words: 'I do (hold the tax on the balance sheet until I deposit it)' },
]

const thisWeek = () => ({ periodStart: addDays(today(), -6), periodEnd: today(), payDate: today() })

/** Resolves with the run's id, or with null when the person cancels. */
export async function payRunForm(): Promise<number | null> {
  const [last] = await api('payrun:list', { limit: 1 })
  const { periodStart, periodEnd, payDate } = last ? nextPeriod(last) : thisWeek()
  const start = dateField('Period from', periodStart)
  const typed = {
    periodStart: start,
    periodEnd: dateField('to', periodEnd, { earliest: () => start.valueIfAny }),
    payDate: documentDate('Pay date', payDate),
    remit: selectField('Who sends the tax to the government', REMITS, last?.remit),
    memo: textField('Note', '', { placeholder: `Week ending ${periodEnd}` }),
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

export async function payDateForm({ id, payDate, periodStart, periodEnd }: PayRun): Promise<void> {
  const typed = { payDate: documentDate('Pay date', payDate) }
  const edit = editing(() => read(typed), typed)
  await form({
    title: `Pay run · ${periodStart} to ${periodEnd}`,
    body: typed.payDate,
    yes: 'Save',
    submit: () => edit.save((changes) => api('payrun:setDate', { id, ...changes })),
    done: 'Pay date changed.',
  })
}
payDateForm.comesTo = 'payrun:setDate' as const
