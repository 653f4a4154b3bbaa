/** The dialog that writes down the stages which a customer has agreed to. */
import type { ProgressView } from '../../core/quotes/progress'
import type { StageBasis, StageInput, StageView } from '../../core/quotes/stages'
import {
  $,
  $$,
  appendLine,
  cents,
  draw,
  html,
  type Markup,
  modal,
  money,
  need,
  onClick,
  onRemove,
  pill,
  removeButton,
  run,
  select,
  textInput,
  toast,
  value,
} from '../frame'

/** What many jobs are agreed on. Nothing of it is kept until it is saved. */
const PROPOSED: Partial<StageView>[] = [
  { name: 'Deposit', percent_bp: 3000, due_note: 'on signing' },
  { name: 'On completion', percent_bp: 7000 },
]

/** `goBack` leads to where the job stands, which the dialog also ends on. */
export function scheduleForm({ estimateId, number, stages }: ProgressView, goBack: () => Promise<void>): void {
  modal(
    `${number}: the schedule`,
    html`<p class="dim">
        What the customer agreed to. Percentages are of the quote before tax. A stage that has already been invoiced can be
        renamed but not removed.
      </p>
      <table class="entry schedule" aria-label="Stages">
        <thead><tr><th>Stage</th><th class="share">Of the quote</th><th>When</th><td></td></tr></thead>
        <tbody></tbody>
      </table>
      <button class="btn sm" id="scAdd">Add a stage</button>`,
    html`<button class="btn" data-close>Close</button>
      <button class="btn" id="scBack">Back</button>
      <button class="btn primary" id="scSave">Save the schedule</button>`,
  )
  const body = need('.schedule tbody')
  draw(body, html`${(stages.length ? stages : PROPOSED).map(stageRow)}`)
  onRemove(body, (row) => {
    row.remove()
    need('#scAdd').focus()
  })
  onClick('#scAdd', () => $('input', appendLine(body, stageRow({})))?.focus())
  onClick('#scBack', goBack)
  onClick('#scSave', async () => {
    const named = $$('tr', body)
      .map(readStage)
      .filter(({ name }) => name)
    await run('progress:setStages', { estimateId, stages: named })
    await goBack()
    toast('Schedule saved.')
  })
}

const BASES = [
  { value: 'percent', words: '%' },
  { value: 'amount', words: 'amt' },
]

let rowsMade = 0

function stageRow(stage: Partial<StageView>): Markup {
  const row = ++rowsMade
  // What was billed was billed: only its words can change.
  const disabled = stage.state === 'billed'
  return html`<tr data-stage="${stage.id}">
    <td>${textInput(`scName${row}`, stage.name, { label: 'Stage' })}</td>
    <td class="share">
      ${textInput(`scFigure${row}`, figureOf(stage), { label: 'Of the quote', class: 'num', disabled })}
      ${select(`scBasis${row}`, BASES, stage.basis, { label: 'Percentage or amount', disabled })}
    </td>
    <td>${textInput(`scDue${row}`, stage.due_note, { label: 'When', placeholder: 'on completion' })}</td>
    <td>${disabled ? pill('billed', 'ok') : removeButton('stage')}</td>
  </tr>`
}

function figureOf({ basis, amount_cents, percent_bp }: Partial<StageView>): string {
  if (basis === 'amount') return money(amount_cents)
  return percent_bp === undefined ? '' : String(percent_bp / 100)
}

/** What cannot be read goes as nothing: the engine refuses it by the stage's number. */
function readStage(row: HTMLElement): StageInput {
  const basis = value('[id^=scBasis]', row) as StageBasis
  const figure = value('[id^=scFigure]', row)
  return {
    id: Number(row.dataset.stage) || null,
    name: value('[id^=scName]', row),
    basis,
    ...(basis === 'amount' ? { amount: cents(figure) } : { percentBp: Math.round(Number(figure) * 100) || null }),
    dueNote: value('[id^=scDue]', row),
  }
}
