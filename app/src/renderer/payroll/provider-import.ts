/** The dialog that brings in the pay runs of a payroll provider, once a person has said what its labels mean. */
import type { Answer } from '../../api'
import {
  accountField,
  actions,
  api,
  counted,
  type Dialog,
  type Drawable,
  follow,
  form,
  html,
  importPreview,
  type Markup,
  money,
  note,
  optional,
  panel,
  part,
  state,
  table,
} from '../frame'

declare module '../screens' {
  interface Actions {
    payrollImportForm: Dialog
  }
}

type Plan = Answer<'payroll:importPreview'>
type Label = Plan['labels'][number]

export async function payrollImportForm(): Promise<void> {
  const file = await api('payroll:importPick')
  if (!file) return
  const report = { path: file.path, labelMap: {} as Record<string, string> }
  const preview = () => api('payroll:importPreview', report)
  // What is likely stands there to be confirmed, and counts from then on.
  for (const { label, suggestion } of (await preview()).labels) if (suggestion) report.labelMap[label] = suggestion

  let plan = await preview()
  const planned = part(async () => {
    plan = await preview()
    follow()
    return outcomeOf(plan)
  }, outcomeOf(plan))
  const accountOf = ({ label, account }: Label) =>
    optional(
      accountField(label, report.labelMap[label] ?? account, state.accounts, { placeholder: 'Pick an account' }),
    ).whenChanged(({ valueIfAny: code }) => {
      if (code) report.labelMap[label] = code
      else delete report.labelMap[label]
      return planned.refresh()
    })

  await form({
    title: `Pay runs from ${file.name}`,
    body: html`${planned} ${plan.labels.length > 0 && labelsPanel(plan.labels.map((label) => ({ ...label, code: accountOf(label) })))}
      ${note(
        "Wages and your share of payroll tax are expenses. What was withheld and what you owe the government sit in a liability until your provider pays them. Net pay comes out of the bank account your provider debits. Orvane does not work any of it out: these are your provider's figures.",
      )}`,
    yes: () => `Post ${counted(plan.ready, 'pay run')}`,
    isReady: () => plan.ready > 0,
    submit: () => api('payroll:importApply', report),
    done({ posted, failed: [first, ...others] }) {
      const words = `Posted ${counted(posted.length, 'pay run')}.`
      return first ? { warning: `${words} ${1 + others.length} could not go in: ${first.why}` } : words
    },
  })
}
payrollImportForm.comesTo = 'payroll:importApply' as const

actions.payrollImportForm = payrollImportForm

const labelsPanel = (labels: (Label & { code: Drawable })[]): Markup =>
  panel(
    'What each line means in your books',
    html`<p class="panel-lead">Your provider's names, on the left. Orvane remembers these for the next file.</p>
      ${table({
        label: 'What each line means in your books',
        rows: labels,
        columns: [
          { head: 'Line', cell: ({ label }) => label },
          {
            head: 'Comes to',
            class: 'n dim',
            cell: ({ total }) => `${money(Math.abs(total))} ${total > 0 ? 'debit' : 'credit'}`,
          },
          { head: 'Account', cell: ({ code }) => code },
        ],
      })}`,
  )

const outcomeOf = ({ runs: rows, ...plan }: Plan): Markup =>
  importPreview({
    ...plan,
    rows,
    become: `pay run${plan.ready === 1 ? '' : 's'}, one entry each`,
    columns: [
      { head: 'Pay date', class: 'mono', cell: ({ date }) => date },
      { head: 'Why', cell: ({ why }) => why },
    ],
  })
