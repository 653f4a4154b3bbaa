/** The form for typing a journal entry without touching the mouse. A posted entry is corrected in the same form. */
import type { EntryLine } from '../../core/ledger/journal'
import {
  $$,
  actions,
  amountInput,
  cents,
  closeModal,
  combo,
  dateInput,
  dateOf,
  draw,
  field,
  html,
  type Markup,
  modal,
  money,
  need,
  onClick,
  run,
  show,
  state,
  textInput,
  toast,
  today,
  value,
} from '../frame'
import { watchWarnings } from './entry-warnings'

/** A posted entry, to be typed again as it should have been. */
export interface CorrectionPreset {
  date: string
  memo: string
  lines: EntryLine[]
  correctingId: number
}

export function entryForm(preset?: CorrectionPreset): void {
  const sheet = modal(
    preset ? 'Correct entry' : 'New journal entry',
    html`<div class="entry-head">
        ${field('Date', dateInput('entryDate', preset?.date ?? today(), { placeholder: 't, 10/5, 2026-10-05' }))}
        ${field('Memo', textInput('entryMemo', preset?.memo, { placeholder: 'What this was' }))}
      </div>
      <table class="entry" aria-label="Lines of the entry">
        <thead><tr><th>Account</th><th>Memo</th><th class="n">Debit</th><th class="n">Credit</th><th></th></tr></thead>
        <tbody id="entryLines">${(preset?.lines ?? [undefined, undefined]).map(line)}</tbody>
      </table>
      <div class="entry-buttons">
        <button class="btn sm" id="addLine">Add line</button>
        <button class="btn sm" id="balanceIt">Balance it</button>
      </div>
      <div id="balance" class="balance-strip" role="status"></div>
      <div id="warnings" role="status"></div>`,
    html`<span class="left">Ctrl+Enter to post</span>
      <button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="post">Post</button>`,
  )
  const scheduleCheck = watchWarnings(need('#warnings'), () => ({
    date: dateOf('#entryDate'),
    memo: value('#entryMemo'),
    lines: filledLines(),
    excludeEntryId: preset?.correctingId,
  }))
  const body = need('.sheet-body', sheet)
  body.addEventListener('input', scheduleCheck)
  body.addEventListener('change', scheduleCheck)
  body.addEventListener('keydown', goOn)

  const lines = need('#entryLines')
  lines.addEventListener('input', ({ target }) => {
    keepOneSide(target as HTMLInputElement)
    recompute()
  })
  lines.addEventListener('change', recompute)
  lines.addEventListener('focusin', ({ target }) => {
    if ((target as Element).matches('[data-amount]')) autoBalance(rowOf(target))
  })
  lines.addEventListener('click', ({ target }) => {
    if (!(target as Element).closest('.remove')) return
    removeLine(rowOf(target))
    scheduleCheck()
  })
  onClick('#addLine', () => accountBox(addLine()).focus())
  onClick('#balanceIt', balanceIt)
  onClick('#post', () => post(preset?.correctingId))
  recompute()
  scheduleCheck()
}

actions.entryForm = () => entryForm()

let linesMade = 0

function line(preset?: EntryLine): Markup {
  const id = ++linesMade
  return html`<tr>
    <td>${combo(`account${id}`, accountsFor(preset), preset?.account_id, { label: 'Account', placeholder: 'Account' })}</td>
    <td>${textInput(`memo${id}`, preset?.memo, { label: 'Line memo', placeholder: 'memo' })}</td>
    <td>${amountInput(`debit${id}`, preset?.debit_cents || null, { label: 'Debit', placeholder: '0.00' })}</td>
    <td>${amountInput(`credit${id}`, preset?.credit_cents || null, { label: 'Credit', placeholder: '0.00' })}</td>
    <td><button class="remove" tabindex="-1" aria-label="Remove this line">×</button></td>
  </tr>`
}

/** The accounts to choose from, with the one that a corrected line stands on even if it is archived by now. */
function accountsFor(preset?: EntryLine) {
  const choices = state.accounts.map(({ id, code, name }) => ({ value: id, words: `${code} ${name}` }))
  const isMissing = preset && !choices.some((choice) => choice.value === preset.account_id)
  return isMissing ? [...choices, { value: preset.account_id, words: `${preset.code} ${preset.name}` }] : choices
}

const rows = () => $$('#entryLines tr')
const rowOf = (target: EventTarget | null) => (target as Element).closest('tr') as HTMLElement
const accountBox = (row: HTMLElement) => need('[data-combo]', row)
const amountBoxes = (row: HTMLElement) => $$<HTMLInputElement>('[data-amount]', row)

function readLine(row: HTMLElement) {
  const [debit = 0, credit = 0] = amountBoxes(row).map((box) => cents(box.value) ?? 0)
  return { accountId: Number(value('select', row)) || null, debit, credit, memo: value('[id^=memo]', row) }
}

const hasAmount = ({ debit, credit }: { debit: number; credit: number }) => debit !== 0 || credit !== 0

/** What is posted: the lines that carry an amount. */
const filledLines = () => rows().map(readLine).filter(hasAmount)

/** The debits and the credits typed so far, leaving out one line if asked to. */
function sums(except?: HTMLElement) {
  const lines = rows()
    .filter((row) => row !== except)
    .map(readLine)
  const debits = lines.reduce((sum, { debit }) => sum + debit, 0)
  const credits = lines.reduce((sum, { credit }) => sum + credit, 0)
  return { debits, credits, difference: debits - credits }
}

/** Draws the balance strip, and lets the entry be posted only when it is whole. */
function recompute(): void {
  const { debits, credits, difference } = sums()
  const isReadable = rows()
    .flatMap(amountBoxes)
    .every((box) => !box.value.trim() || cents(box.value) !== null)
  const isBalanced = difference === 0 && debits > 0 && isReadable
  const hasAccounts = filledLines().every(({ accountId }) => accountId)

  let hint = ''
  if (!isReadable) hint = 'an amount cannot be read'
  else if (difference !== 0) hint = 'press Balance it, or tab into an empty amount box'
  else if (!hasAccounts) hint = 'choose an account for every amount'

  const strip = need('#balance')
  strip.className = `balance-strip ${isBalanced ? 'ok' : 'off'}`
  draw(
    strip,
    html`<span>Debits <b>${money(debits)}</b></span>
      <span>Credits <b>${money(credits)}</b></span>
      <span>${difference ? 'Out by' : 'Balanced'} <b>${difference ? money(Math.abs(difference)) : debits > 0 ? '✓' : '—'}</b></span>
      <span class="hint">${hint}</span>`,
  )
  need<HTMLButtonElement>('#post').disabled = !isBalanced || !hasAccounts
}

/** A line is a debit or a credit: typing one empties the other, which may have been filled in for the person. */
function keepOneSide(typedIn: HTMLInputElement): void {
  if (!typedIn.matches('[data-amount]') || !typedIn.value.trim()) return
  for (const box of amountBoxes(rowOf(typedIn))) if (box !== typedIn) box.value = ''
}

/** Writes into an empty line whatever the other lines lack. */
function autoBalance(row: HTMLElement): void {
  if (amountBoxes(row).some((box) => box.value.trim())) return
  const { difference } = sums(row)
  const [debit, credit] = amountBoxes(row)
  if (difference > 0 && credit) credit.value = money(difference)
  if (difference < 0 && debit) debit.value = money(-difference)
  recompute()
}

function balanceIt(): void {
  if (sums().difference === 0) return
  const row = rows().find((row) => !hasAmount(readLine(row))) ?? addLine()
  autoBalance(row)
  accountBox(row).focus()
}

function addLine(): HTMLElement {
  need('#entryLines').insertAdjacentHTML('beforeend', line().text)
  return rows().at(-1) as HTMLElement
}

function removeLine(row: HTMLElement): void {
  if (rows().length <= 2) {
    toast('An entry needs at least two lines: something given and something received.', true)
    return
  }
  const next = row.nextElementSibling ?? row.previousElementSibling
  row.remove()
  accountBox(next as HTMLElement).focus()
  recompute()
}

/**
 * Enter goes on to what is typed next: from the memo to the first account, from an account to its amount, from an
 * amount to the next line, and from a whole entry to its Post button.
 */
function goOn(event: KeyboardEvent): void {
  const field = event.target as HTMLInputElement
  if (event.key !== 'Enter' || event.ctrlKey || event.metaKey || !field.matches('input')) return
  event.preventDefault()
  const following = next(field)
  following?.focus()
  if (following instanceof HTMLInputElement) following.select()
}

function next(field: HTMLInputElement): HTMLElement | null {
  if (field.id === 'entryDate') return need('#entryMemo')
  if (field.id === 'entryMemo') return accountBox(need('#entryLines tr'))
  const row = rowOf(field)
  if (field.matches('[data-amount]')) {
    const following = row.nextElementSibling as HTMLElement | null
    if (following) return accountBox(following)
    const button = need<HTMLButtonElement>('#post')
    return button.disabled ? accountBox(addLine()) : button
  }
  if (field.matches('[data-combo]') && !readLine(row).accountId) return null
  return need('[data-amount]', row)
}

async function post(correctingId?: number): Promise<void> {
  const entry = { date: dateOf('#entryDate'), memo: value('#entryMemo'), lines: filledLines() }
  if (correctingId) await run('entries:correct', { id: correctingId, ...entry })
  else await run('entries:post', entry)
  closeModal()
  show('journal')
  toast(correctingId ? 'Corrected.' : 'Posted.')
}
