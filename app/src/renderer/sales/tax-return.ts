/** The dialog for the sales tax return of a period, on the accrual or the cash basis. */
import type { Answer } from '../../api'
import {
  actions,
  api,
  button,
  type Dialog,
  here,
  html,
  modal,
  monthStart,
  note,
  part,
  periodFields,
  read,
  selectField,
} from '../frame'
import { accrualReturn } from './tax-accrual'
import { cashReturn } from './tax-cash'

declare module '../screens' {
  interface Actions {
    salesTaxForm: Dialog
  }
}

const BASES = [
  { value: 'accrual', words: 'Accrual: counted when the invoice was issued' },
  { value: 'cash', words: 'Cash: counted when the money arrived' },
]

actions.salesTaxForm = salesTaxForm

async function salesTaxForm(): Promise<void> {
  const periods = await api('tax:periods')
  const [newest] = periods
  const dates = periodFields(newest?.from ?? monthStart(), newest?.to)
  const basis = selectField('Basis', BASES)
  const report = part(async () =>
    basis.value === 'cash'
      ? cashReturn(await api('tax:reportCash', read(dates)))
      : accrualReturn(await api('tax:report', read(dates))),
  )
  const period = selectField('Period', periods.map(choiceOf)).whenChanged(({ value: { from, to } }) => {
    dates.from.value = from
    dates.to.value = to
    return report.refresh()
  })
  basis.whenChanged(report.refresh)
  // When dates are typed that match no period, the list of periods becomes empty, so that any of them can be chosen
  // again.
  for (const date of Object.values(dates)) {
    date.whenChanged(() => {
      const { from, to } = read(dates)
      period.value = periods.find((each) => each.from === from && each.to === to) ?? null
    })
  }
  await modal(() => ({
    title: 'Sales tax return',
    body: html`<div class="row">${newest && period} ${dates.from} ${dates.to}</div>
      ${!newest && note('No invoices have been issued yet, so there is nothing to report on.')}
      ${basis} ${report}`,
    buttons: button('Run it', here(report.refresh), 'primary'),
  }))
}
salesTaxForm.comesTo = 'tax:report' as const

const choiceOf = (period: Answer<'tax:periods'>[number]) => ({
  value: period,
  words: `${period.kind === 'month' ? 'Month' : 'Quarter'} ${period.label} · ${period.from} to ${period.to}`,
})
