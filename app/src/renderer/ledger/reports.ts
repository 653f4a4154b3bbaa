/** The financial statements for one period, and the way to every other report. */
import {
  $$,
  type Actions,
  actions,
  api,
  dateInput,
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
import { budgetPanel } from './budget-panel'
import { budgetForm, budgetLinesForm } from './budgets'
import { readPeriod } from './period'
import { balanceSheet, cashNote, incomeStatement, isCashBasis, trialBalance } from './statements'

/** Reports that open as dialogs of their own. One whose room is not there is not offered. */
const OTHER_REPORTS = [
  { words: 'By class', opens: 'classReport' },
  { words: 'Cash flow', opens: 'cashFlowForm' },
  { words: 'Sales tax return', opens: 'salesTaxForm' },
  { words: 'For tax software', opens: 'taxTrialBalanceForm' },
  { words: 'Export workpapers', opens: 'workpaperForm', isMain: true },
] as const satisfies { words: string; opens: keyof Actions; isMain?: boolean }[]

const BASES = [
  { value: 'accrual', words: 'Accrual, when it happened' },
  { value: 'cash', words: 'Cash, when the money moved' },
]

screens.reports = async () => {
  const page = newPage()
  const budgets = await api('budgets:list')
  const comparisons = budgets.map(({ id, name, year }) => ({ value: id, words: `Against ${name} (${year})` }))
  const offered = OTHER_REPORTS.filter(({ opens }) => actions[opens])
  page.draw(
    html`<div class="rp-bar">
        ${field('From', dateInput('rpFrom', monthStart()))}
        ${field('To', dateInput('rpTo', today()))}
        ${select('rpBasis', BASES, 'accrual', { label: 'Basis' })}
        ${select('rpBudget', [{ value: '', words: 'No budget' }, ...comparisons], '', { label: 'Compare against' })}
        <button class="btn" id="newBudget">New budget</button>
        <span class="grow"></span>
        <button class="btn primary" id="rpRun">Run</button>
      </div>
      <div id="statements"></div>`,
    html`${offered.map(
      (report) =>
        html`<button class="btn ${'isMain' in report && 'primary'}" data-report="${report.opens}">${report.words}</button>`,
    )}`,
  )
  for (const { opens } of offered) onClick(`[data-report=${opens}]`, () => actions[opens]?.())
  onClick('#newBudget', budgetForm)
  onClick('#rpRun', runReports)
  onChange('#rpBasis, #rpBudget', runReports)
  for (const date of $$('.rp-bar [data-date]')) {
    date.addEventListener('keydown', ({ key }) => key === 'Enter' && runReports())
  }
  await runReports()
}

let runs = 0

async function runReports(): Promise<void> {
  const period = readPeriod('#rpFrom', '#rpTo')
  const mine = ++runs
  const place = need('#statements')
  const budgetId = Number(value('#rpBudget'))
  const [income, balance, trial, comparison] = await Promise.all([
    value('#rpBasis') === 'cash' ? api('reports:incomeCash', period) : api('reports:income', period),
    api('reports:balance', { asOf: period.to }),
    api('reports:trialBalance'),
    budgetId ? api('budgets:vsActual', { budgetId, ...period }) : null,
  ])
  if (mine !== runs) return
  draw(
    place,
    html`${isCashBasis(income) && cashNote(income)} ${comparison && budgetPanel(comparison)}
      <div class="statement-columns">
        ${incomeStatement(income)} ${balanceSheet(balance)} ${trialBalance(trial)}
      </div>`,
  )
  onClick('#setFigures', () => budgetLinesForm(budgetId), place)
}
