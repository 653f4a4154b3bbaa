/** The income statement with a column for each class, and how much of the money has a class at all. */

import { sumOf } from '../../core/ledger/money'
import type { Period } from '../../core/ledger/ranges'
import type { ClassCoverageReport } from '../../core/ledger/reporting/class-coverage'
import type { ClassProfitReport } from '../../core/ledger/reporting/class-reports'
import {
  accountName,
  api,
  button,
  counted,
  empty,
  here,
  html,
  type Markup,
  modal,
  money,
  note,
  opens,
  panel,
  part,
  periodFields,
  selectField,
  table,
} from '../frame'
import { classesForm } from './classes'
import { readPeriod } from './period'
import { figure, group } from './statements'

const CHILDREN = [
  { value: false, words: 'their own column' },
  { value: true, words: 'rolled into the parent' },
]

export const classReport = ({ from, to }: Period): Promise<void> => {
  const typed = periodFields(from, to)
  const rollUp = selectField('Child classes', CHILDREN)
  const report = part(async () => {
    const period = readPeriod(typed)
    const [profit, coverage] = await Promise.all([
      api('reports:byClass', { ...period, rollUp: rollUp.value }),
      api('reports:classCoverage', period),
    ])
    return html`${coverageNotes(coverage)} ${profitTable(profit)} ${untagged(coverage)}`
  })
  return modal(() => ({
    title: 'Profit and loss by class',
    body: html`<div class="row3">${typed.from} ${typed.to} ${rollUp}</div>${report}`,
    buttons: html`${button('Classes', opens(classesForm))} ${button('Run it', here(report.refresh), 'primary')}`,
  }))
}
classReport.comesTo = 'reports:byClass' as const

function coverageNotes({ pct, totalCents, taggedCents, orphanLines }: ClassCoverageReport): Markup {
  const share = html`<b>${pct}% of the money carries a class.</b>`
  let covered = note(share)
  if (pct === null) covered = note('Nothing moved in that period.')
  else if (pct < 90) {
    covered = note(
      html`${share} ${money(totalCents - taggedCents)} does not, so the Unclassified column is doing real work. The
        biggest untagged entries are listed under the table.`,
      'warn',
    )
  }
  return html`${covered} ${
    orphanLines > 0 &&
    note(
      html`<b>${counted(orphanLines, 'line')} ${orphanLines === 1 ? 'points' : 'point'} at a class that is not there.</b>
        That can only happen if the file was edited with another tool.`,
      'bad',
    )
  }`
}

function profitTable(report: ClassProfitReport): Markup {
  if (!report.rows.length) return empty('Nothing in that period.')
  const columns = [...report.columns, report.unclassified]
  const section = (words: string, side: string) => {
    const rows = report.rows.filter((row) => row.side === side)
    return (
      rows.length > 0 &&
      html`${group(words, columns.length + 2)}
        ${rows.map((row) => {
          const cells = columns.map(({ classId }) => row.cells[classId ?? 'none'] ?? 0)
          return html`<tr>
            <td>${accountName(row)}</td>
            ${cells.map(amountOrDash)}
            ${figure(sumOf(cells, (amount) => amount))}
          </tr>`
        })}`
    )
  }
  return html`<div class="wide">
      <table class="statement by-class" aria-label="Profit and loss by class">
        <thead>
          <tr><th>Account</th>${columns.map(({ code }) => html`<th class="n">${code}</th>`)}<th class="n">Total</th></tr>
        </thead>
        <tbody>${section('Revenue', 'revenue')} ${section('Expenses', 'expenses')}</tbody>
        <tfoot>
          <tr>
            <td>Net</td>
            ${columns.map(({ netIncome }) => figure(netIncome))} ${figure(report.totals.netIncome)}
          </tr>
        </tfoot>
      </table>
    </div>
    ${tieBack(report)}`
}

const amountOrDash = (amountCents: number): Markup =>
  amountCents === 0 ? html`<td class="n dim">—</td>` : figure(amountCents)

const tieBack = ({ tiesBack, totals, plain, gap }: ClassProfitReport): Markup =>
  tiesBack
    ? note(
        html`<b>It ties back.</b> Every class column plus Unclassified adds to ${money(plain.netIncome)}, which is the
          plain profit and loss for the same period. That is checked on every run rather than assumed.`,
        'ok',
      )
    : note(
        html`<b>It does not tie back.</b> The columns add to ${money(totals.netIncome)} and the plain profit and loss
          says ${money(plain.netIncome)}, a gap of ${money(gap.netIncome)}. Something is wrong and this report should not
          be used.`,
        'bad',
      )

const UNTAGGED_MAX = 8

const untagged = ({ biggestUnclassified }: ClassCoverageReport) =>
  biggestUnclassified.length > 0 &&
  panel(
    'Biggest entries with no class',
    table({
      label: 'Biggest entries with no class',
      rows: biggestUnclassified.slice(0, UNTAGGED_MAX),
      columns: [
        { head: '', class: 'mono', cell: (entry) => entry.entry_date },
        { head: '', cell: (entry) => entry.memo },
        { head: '', class: 'n', cell: (entry) => money(entry.size) },
      ],
    }),
  )
