/** The financial statements for one period. */
import {
  api,
  dateInput,
  dateOf,
  draw,
  field,
  html,
  monthStart,
  need,
  newPage,
  onChange,
  onClick,
  screens,
  select,
  today,
  value,
} from '../frame'
import { balanceSheet, cashNote, incomeStatement, isCashBasis, trialBalance } from './statements'

screens.reports = async () => {
  const page = newPage()
  page.draw(
    html`<div class="rp-bar">
        ${field('From', dateInput('rpFrom', monthStart()))}
        ${field('To', dateInput('rpTo', today()))}
        ${select(
          'rpBasis',
          [
            { value: 'accrual', words: 'Accrual, when it happened' },
            { value: 'cash', words: 'Cash, when the money moved' },
          ],
          'accrual',
          { label: 'Basis' },
        )}
        <span class="grow"></span>
        <button class="btn primary" id="rpRun">Run</button>
      </div>
      <div id="statements"></div>`,
  )
  onClick('#rpRun', runReports)
  onChange('#rpBasis', runReports)
  await runReports()
}

async function runReports(): Promise<void> {
  const period = { from: dateOf('#rpFrom'), to: dateOf('#rpTo') }
  const [income, balance, trial] = await Promise.all([
    value('#rpBasis') === 'cash' ? api('reports:incomeCash', period) : api('reports:income', period),
    api('reports:balance', { asOf: period.to }),
    api('reports:trialBalance'),
  ])
  draw(
    need('#statements'),
    html`${isCashBasis(income) && cashNote(income)} ${incomeStatement(income)} ${balanceSheet(balance)} ${trialBalance(trial)}`,
  )
}
