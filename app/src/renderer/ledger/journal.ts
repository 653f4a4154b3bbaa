/** The journal: what was posted, newest first, and one entry seen whole. */
import {
  api,
  drawList,
  empty,
  html,
  modal,
  money,
  moneyIfAny,
  need,
  newPage,
  onClick,
  pill,
  screens,
  today,
} from '../frame'
import { entryForm } from './entry-form'
import { tagged } from './tagged'

const MOST_SHOWN = 300

screens.journal = async () => {
  const page = newPage()
  const entries = await api('entries:list', { limit: MOST_SHOWN })
  page.draw(
    html`<section class="panel" id="journal"></section>`,
    html`<button class="btn primary" id="newEntry">New entry <span class="dim">Ctrl+J</span></button>`,
  )
  onClick('#newEntry', () => entryForm())
  drawList(need('#journal'), {
    label: 'Journal entries',
    rows: entries,
    columns: [
      { head: 'Date', class: 'mono', cell: (entry) => entry.entry_date },
      {
        head: 'Memo',
        cell: (entry) => tagged(entry.memo || '—', entry.reverses_id !== null && pill('reversal', 'warn')),
      },
      { head: 'Source', class: 'dim roomy', width: '110px', cell: (entry) => entry.source },
      { head: 'Amount', class: 'n', cell: (entry) => money(entry.total_cents) },
      { head: '', class: 'n dim', width: '76px', cell: (entry) => `#${entry.id}` },
    ],
    open: (entry) => showEntry(entry.id),
    empty: empty('No entries yet.', 'Press Ctrl+J to record the first one.'),
  })
}

async function showEntry(id: number): Promise<void> {
  const entry = await api('entries:get', { id })
  if (!entry) return
  modal(
    `Entry #${entry.id} · ${entry.entry_date}`,
    html`<p>${entry.memo || 'No memo'}</p>
      <table aria-label="Lines">
        <thead><tr><th>Account</th><th>Memo</th><th class="n">Debit</th><th class="n">Credit</th></tr></thead>
        <tbody>
          ${entry.lines.map(
            (line) => html`<tr>
              <td><span class="code">${line.code}</span> ${line.name}</td>
              <td class="dim">${line.memo}</td>
              <td class="n">${moneyIfAny(line.debit_cents)}</td>
              <td class="n">${moneyIfAny(line.credit_cents)}</td>
            </tr>`,
          )}
        </tbody>
      </table>`,
    html`<button class="btn" id="correct">Correct</button><button class="btn" data-close>Close</button>`,
  )
  onClick('#correct', () => entryForm({ date: today(), memo: entry.memo, lines: entry.lines, correctingId: entry.id }))
}
