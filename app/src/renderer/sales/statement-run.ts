/** The dialog that runs every customer's statement, checks their sum against the books, and files them as pages. */
import type { StatementBatch, StatementOfAccount } from '../../core/sales/statements'
import {
  amountInput,
  api,
  card,
  centsOf,
  counted,
  dateIfAny,
  dateInput,
  dateOf,
  draw,
  drawList,
  empty,
  field,
  html,
  type Markup,
  modal,
  money,
  moneyIfAny,
  need,
  note,
  onClick,
  pill,
  run,
  toast,
  today,
} from '../frame'

export async function statementForm(): Promise<void> {
  modal(
    'Customer statements',
    html`<div class="row3">
        ${field('As at', dateInput('stAsOf', today()))}
        ${field('From, for activity', dateInput('stFrom', '', { placeholder: 'leave blank for open items only' }))}
        ${field('Skip balances under', amountInput('stLeast', 100))}
      </div>
      <div id="statementRun"></div>`,
    html`<button class="btn" data-close>Close</button><button class="btn primary" id="stRun">Run it</button>`,
  )
  const place = need('#statementRun')
  const runIt = async () => {
    const batch = await run('statements:run', {
      asOf: dateOf('#stAsOf'),
      from: dateIfAny('#stFrom'),
      minBalance: centsOf('#stLeast') ?? 1,
      briefly: true,
    })
    drawBatch(place, batch)
  }
  onClick('#stRun', runIt)
  await runIt()
}

function drawBatch(place: HTMLElement, batch: StatementBatch): void {
  const { rows, asOf } = batch
  draw(
    place,
    html`${tieBackNote(batch)} ${summary(batch)}
      ${
        rows.length
          ? html`<section class="panel">
              <div id="statements"></div>
              <div class="panel-foot">
                <span class="dim">Into Statements/${asOf.slice(0, 4)}/ in the company folder.</span>
                <button class="btn" id="stSaveAll">Save all ${rows.length} as PDFs</button>
              </div>
            </section>`
          : empty('Nobody owes anything over that amount.')
      }`,
  )
  if (!rows.length) return
  drawStatements(need('#statements', place), batch)
  onClick('#stSaveAll', (button) => saveAll(batch, button), place)
}

function tieBackNote({ tieBack, totals }: StatementBatch): Markup | null {
  if (!tieBack) return null
  const { agrees, statements, ledger, difference } = tieBack
  return agrees
    ? note(
        html`<b>These add up to what the books say is owed:</b> ${money(totals.due)}, which is exactly what Accounts
          Receivable holds.`,
        'ok',
      )
    : note(
        html`<b>These do not add up to what the books say is owed, by ${money(Math.abs(difference))}.</b> The statements
          total ${money(statements)} and Accounts Receivable says ${money(ledger)}. Something is missing from one of them.
          Check before you send anything, because the customer on the end of the missing one will be the one who notices.`,
        'bad',
      )
}

const summary = ({ totals }: StatementBatch): Markup => html`<div class="cards">
  ${card('Owed', money(totals.owed), counted(totals.customers, 'customer'))}
  ${card('Credit they hold', money(totals.credit), 'comes off what they will pay')}
  ${card('Past 60 days', money(totals.aging['61-90'] + totals.aging['90+']), 'the part worth a phone call')}
</div>`

const LATE = [
  { bucket: '1-30', head: '1–30' },
  { bucket: '31-60', head: '31–60' },
  { bucket: '61-90', head: '61–90', tone: 'warn' },
  { bucket: '90+', head: '90+', tone: 'bad' },
] as const

function drawStatements(place: HTMLElement, batch: StatementBatch): void {
  const { aging, due } = batch.totals
  drawList(place, {
    label: 'Statements',
    rows: batch.rows,
    columns: [
      {
        head: 'Customer',
        cell: ({ customer, check }) => html`${customer.name} ${!check.agrees && pill('does not add up', 'bad')}`,
      },
      { head: 'Current', class: 'n dim', width: '84px', cell: (statement) => money(statement.aging.current) },
      ...LATE.map(({ bucket, head, ...look }) => ({
        head,
        class: 'n',
        width: '84px',
        cell: (statement: StatementOfAccount) =>
          html`<span class="${'tone' in look && `late-${look.tone}`}">${moneyIfAny(statement.aging[bucket])}</span>`,
      })),
      { head: 'Due', class: 'n', width: '92px', cell: ({ amountDue }) => html`<b>${money(amountDue)}</b>` },
      {
        head: '',
        class: 'acts',
        width: '108px',
        cell: () => html`<button class="btn sm" data-do="save">Save PDF</button>`,
      },
    ],
    acts: {
      save: async (statement) => toast(`Saved to ${await save(batch, statement)}.`),
    },
    foot: html`<tr>
      <td>Total</td><td class="n">${money(aging.current)}</td>
      ${LATE.map(({ bucket }) => html`<td class="n">${money(aging[bucket])}</td>`)}
      <td class="n">${money(due)}</td><td></td>
    </tr>`,
  })
}

/** Files a statement with the dates of its run, whatever the fields hold by now. */
async function save({ asOf, from }: StatementBatch, { customer }: StatementOfAccount): Promise<string> {
  const { relPath } = await api('statements:savePdf', { customerId: customer.id, asOf, from })
  return relPath
}

async function saveAll(batch: StatementBatch, button: HTMLElement): Promise<void> {
  const words = button.textContent
  let saved = 0
  try {
    for (const statement of batch.rows) {
      button.textContent = `Saving ${saved + 1} of ${batch.rows.length}`
      await save(batch, statement)
      saved++
    }
    toast(`Saved ${counted(saved, 'statement')}.`)
  } catch (failure) {
    toast(`Saved ${saved}, then stopped: ${(failure as Error).message}`, true)
  } finally {
    button.textContent = words
  }
}
