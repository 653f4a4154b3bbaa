/** Compares a budget with the actual figures. */
import type { BudgetVsActualReport } from '../../core/ledger/reporting/budget-report'
import { accountName, button, html, type Markup, opens, pill } from '../frame'
import { budgetLinesForm, copyBudgetForm } from './budgets'
import { figure, group } from './statements'

export function budgetPanel({ budget, from, to, revenue, expenses, totals }: BudgetVsActualReport): Markup {
  return html`<section class="panel">
    <h3>${budget.name} · ${from} to ${to}</h3>
    <table class="statement" aria-label="Budget against actual">
      <thead>
        <tr><th>Account</th><th class="n">Budget</th><th class="n">Actual</th><th class="n">Variance</th><th class="n">%</th><th></th></tr>
      </thead>
      <tbody>
        ${group('Revenue', 6)} ${rowsOrNone(revenue)} ${group('Expenses', 6)} ${rowsOrNone(expenses)}
      </tbody>
      <tfoot>
        <tr>
          <td>Net</td>
          ${figure(totals.netBudget)} ${figure(totals.netActual)} ${figure(totals.netActual - totals.netBudget)}
          <td colspan="2"></td>
        </tr>
      </tfoot>
    </table>
    <div class="panel-foot">
      <span>${button('Set the figures', opens(budgetLinesForm, budget.id), 'sm')}
        ${button('Copy to another year', opens(copyBudgetForm, budget), 'sm')}</span>
      <span class="dim">Over on revenue is better; over on an expense is worse.</span>
    </div>
  </section>`
}

type Row = BudgetVsActualReport['rows'][number]

const rowsOrNone = (rows: Row[]) => (rows.length ? rows.map(row) : html`<tr><td colspan="6" class="dim">none</td></tr>`)

const row = (line: Row): Markup => html`<tr>
  <td>${accountName(line)}</td>
  ${figure(line.budget)} ${figure(line.actual)} ${figure(line.variance)}
  <td class="n">${line.variancePct !== null && `${line.variancePct}%`}</td>
  <td>${line.favourable !== null && (line.favourable ? pill('better', 'ok') : pill('worse', 'bad'))}</td>
</tr>`
