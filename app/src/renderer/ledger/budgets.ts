/** The dialogs that make a budget and set its figures. */
import {
  $$,
  accountsOf,
  amountInput,
  cents,
  closeModal,
  confirmBox,
  counted,
  field,
  finishOn,
  html,
  modal,
  note,
  onClick,
  run,
  textInput,
  toast,
  value,
} from '../frame'
import { accountName } from './statements'

export function budgetForm(): void {
  const nextYear = new Date().getFullYear() + 1
  modal(
    'New budget',
    html`<div class="row2">
        ${field('Name', textInput('bgName', '', { placeholder: `${nextYear} plan` }))}
        ${field('Year', textInput('bgYear', String(nextYear)))}
      </div>
      ${note(
        "A budget is an amount per account per month. Set a year's figure and it is spread across twelve months, with the last month taking the rounding so the twelve add up to the year exactly.",
      )}`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="bgCreate">Create</button>`,
  )
  onClick('#bgCreate', async () => {
    const id = await run('budgets:create', { name: value('#bgName'), year: Number(value('#bgYear')) })
    closeModal()
    toast('Budget created. Set the figures next.')
    await budgetLinesForm(id)
  })
}

/** The figures of a budget, one for the year and account. */
export async function budgetLinesForm(id: number): Promise<void> {
  const [budgets, lines] = await Promise.all([run('budgets:list'), run('budgets:lines', { id })])
  const budget = budgets.find((each) => each.id === id)
  if (!budget) {
    toast('That budget is gone.', true)
    return
  }
  const yearly = new Map<string, number>()
  for (const { code, amount_cents } of lines) yearly.set(code, (yearly.get(code) ?? 0) + amount_cents)
  const accounts = accountsOf('revenue', 'expense')

  const sheet = modal(
    `${budget.name} · ${budget.year}`,
    html`${note(
      'A figure for the whole year. It is spread evenly across the twelve months, and the last month takes the rounding so the months add up to the year. Leave a line blank for anything you are not budgeting.',
    )}
      <table class="figures">
        <thead><tr><th>Account</th><th>Type</th><th class="n">For the year</th></tr></thead>
        <tbody>
          ${accounts.map(
            (account, index) => html`<tr>
              <td>${accountName(account)}</td>
              <td class="dim">${account.type}</td>
              <td>${amountInput(`budget${index}`, yearly.get(account.code), { label: `${account.code} ${account.name}`, placeholder: '0.00' })}</td>
            </tr>`,
          )}
        </tbody>
      </table>`,
    html`<span class="left"><button class="btn danger" id="bgDelete">Delete this budget</button></span>
      <button class="btn" data-close>Close</button>
      <button class="btn primary" id="bgSave">Save the figures</button>`,
  )

  onClick('#bgSave', async () => {
    const changes = []
    for (const [index, box] of $$<HTMLInputElement>('[data-amount]', sheet).entries()) {
      const account = accounts[index]
      const annual = box.value.trim() ? cents(box.value) : 0
      if (!account) continue
      if (annual === null) {
        toast(`The figure for ${account.code} ${account.name} cannot be read. Nothing was saved.`, true)
        box.focus()
        return
      }
      if (annual !== (yearly.get(account.code) ?? 0)) changes.push({ accountCode: account.code, annual })
    }
    for (const change of changes) await run('budgets:setYear', { budgetId: id, year: budget.year, ...change })
    finishOn('reports', changes.length ? `${counted(changes.length, 'account')} budgeted.` : 'Nothing changed.')
  })
  onClick('#bgDelete', async () => {
    const question = `Delete "${budget.name}"? The figures go; nothing in the books changes.`
    if (!(await confirmBox(question, { yes: 'Delete', danger: true }))) return
    await run('budgets:delete', { id })
    finishOn('reports', 'Budget deleted.')
  })
}
