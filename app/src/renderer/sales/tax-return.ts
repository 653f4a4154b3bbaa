/** The sales tax return, for any period and on either basis. It only reads. */
import type { Answer } from '../../api'
import {
  $,
  actions,
  api,
  dateInput,
  dateOf,
  field,
  html,
  modal,
  monthStart,
  need,
  note,
  onChange,
  onClick,
  run,
  select,
  today,
  value,
} from '../frame'
import { drawAccrual } from './tax-accrual'
import { drawCash } from './tax-cash'

const BASES = [
  { value: 'accrual', words: 'Accrual: counted when the invoice was issued' },
  { value: 'cash', words: 'Cash: counted when the money arrived' },
]

actions.salesTaxForm = async () => {
  const periods = await api('tax:periods')
  const [newest] = periods
  modal(
    'Sales tax return',
    html`<div class="${newest ? 'tax-head' : 'row2'}">
        ${newest && field('Period', select('txPeriod', periods.map(choiceOf)))}
        ${field('From', dateInput('txFrom', newest?.from ?? monthStart()))}
        ${field('To', dateInput('txTo', newest?.to ?? today()))}
      </div>
      ${!newest && note('No invoices have been issued yet, so there is nothing to report on.')}
      ${field('Basis', select('txBasis', BASES))}
      <div id="taxReturn"></div>`,
    html`<button class="btn" data-close>Close</button><button class="btn primary" id="txRun">Run it</button>`,
  )
  onChange<HTMLSelectElement>('#txPeriod', ({ selectedIndex }) => {
    const period = periods[selectedIndex]
    if (!period) return
    need<HTMLInputElement>('#txFrom').value = period.from
    need<HTMLInputElement>('#txTo').value = period.to
    return drawTax()
  })
  // Dates typed by hand may be no period of the list, which then stands empty, and each of its periods can be chosen.
  onChange('#txFrom, #txTo', () => {
    const [from, to] = [dateOf('#txFrom'), dateOf('#txTo')]
    const list = $<HTMLSelectElement>('#txPeriod')
    if (list) list.selectedIndex = periods.findIndex((period) => period.from === from && period.to === to)
  })
  onChange('#txBasis', drawTax)
  onClick('#txRun', drawTax)
  await drawTax()
}

const choiceOf = ({ kind, label, from, to }: Answer<'tax:periods'>[number]) => ({
  value: label,
  words: `${kind === 'month' ? 'Month' : 'Quarter'} ${label} · ${from} to ${to}`,
})

let draws = 0

/** Only what was asked for last is drawn. */
async function drawTax(): Promise<void> {
  const mine = ++draws
  const place = need('#taxReturn')
  const period = { from: dateOf('#txFrom'), to: dateOf('#txTo') }
  if (value('#txBasis') === 'cash') {
    const report = await run('tax:reportCash', period)
    if (mine === draws) drawCash(place, report)
  } else {
    const report = await run('tax:report', period)
    if (mine === draws) drawAccrual(place, report)
  }
}
