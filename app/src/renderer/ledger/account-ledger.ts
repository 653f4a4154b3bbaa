/** Everything ever posted to one account, with its running balance. */
import type { Answer } from '../../api'
import { acct, actions, api, drawList, empty, html, modal, money, need } from '../frame'

/** What comes first, so that an account of many years opens at once. */
const SCREENFUL = 30
/** The rest comes in parts of this many, so that what others ask for meanwhile is answered in between. */
const PART = 20_000

export async function showLedger(accountId: number): Promise<void> {
  const { account, lines, closingNatural } = await api('reports:ledger', { accountId, limit: SCREENFUL })
  modal(
    `${account.code} ${account.name}`,
    html`<div id="ledger"></div>`,
    html`<span class="left">Closing balance <b>${money(closingNatural)}</b></span>
      <button class="btn" data-close>Close</button>`,
  )
  drawList(need('#ledger'), {
    label: 'Account ledger',
    rows: lines,
    columns: [
      { head: 'Date', class: 'mono', cell: (line) => line.entry_date },
      { head: 'Memo', cell: (line) => line.entry_memo || line.line_memo },
      { head: 'Debit', class: 'n', cell: (line) => money(line.debit_cents || null) },
      { head: 'Credit', class: 'n', cell: (line) => money(line.credit_cents || null) },
      { head: 'Balance', class: 'n', cell: (line) => acct(line.balance) },
    ],
    more: (count) => linesAfter(accountId, count),
    empty: empty('Nothing posted to this account yet.'),
  })
}

async function linesAfter(accountId: number, count: number) {
  const found: Answer<'reports:ledger'>['lines'] = []
  for (;;) {
    const offset = count + found.length
    const { lines } = await api('reports:ledger', { accountId, limit: PART, offset })
    found.push(...lines)
    if (lines.length < PART) return found
  }
}

actions.showLedger = showLedger
