/** The lines of the journal entry form: the arithmetic of balancing is done for the person, who never leaves the keys. */
import type { EntryLine } from '../../core/ledger/journal'
import {
  $$,
  amountInput,
  appendLine,
  byId,
  cents,
  combo,
  draw,
  goOnWithEnter,
  html,
  lineOf,
  type Markup,
  money,
  need,
  onClick,
  onRemove,
  removeButton,
  state,
  textInput,
  toast,
  value,
} from '../frame'

/** Draws the lines with all that belongs to them, and gives the function that reads those to be posted. */
export function drawLines(place: HTMLElement, presets?: EntryLine[]): typeof filledLines {
  draw(
    place,
    html`<table class="entry" aria-label="Lines of the entry">
        <thead><tr><th>Account</th><th>Memo</th><th class="n">Debit</th><th class="n">Credit</th><td></td></tr></thead>
        <tbody id="entryLines">${presets?.map(lineRow) ?? [lineRow(), lineRow()]}</tbody>
      </table>
      <div class="entry-buttons">
        <button class="btn sm" id="addLine">Add line</button>
        <button class="btn sm" id="balanceIt">Balance it</button>
      </div>
      <div id="balance" class="balance-strip" role="status"></div>`,
  )
  const lines = need('#entryLines')
  lines.addEventListener('input', ({ target }) => {
    keepOneSide(target as HTMLInputElement)
    recompute()
  })
  lines.addEventListener('change', recompute)
  lines.addEventListener('focusin', ({ target }) => {
    if ((target as Element).matches('[data-amount]')) autoBalance(lineOf(target))
  })
  onRemove(lines, removeLine)
  goOnWithEnter(need('.sheet-body'), nextOf)
  onClick('#addLine', () => accountBox(addLine()).focus())
  onClick('#balanceIt', balanceIt)
  recompute()
  return filledLines
}

let linesMade = 0

function lineRow(preset?: EntryLine): Markup {
  const id = ++linesMade
  return html`<tr>
    <td>${combo(`account${id}`, accountsFor(preset), preset?.account_id, { label: 'Account', placeholder: 'Account' })}</td>
    <td>${textInput(`memo${id}`, preset?.memo, { label: 'Line memo', placeholder: 'memo' })}</td>
    <td>${amountInput(`debit${id}`, preset?.debit_cents || null, { label: 'Debit', placeholder: '0.00' })}</td>
    <td>${amountInput(`credit${id}`, preset?.credit_cents || null, { label: 'Credit', placeholder: '0.00' })}</td>
    <td>${removeButton()}</td>
  </tr>`
}

/** The accounts to choose from, with the one that a corrected line stands on even if it is archived by now. */
function accountsFor(preset?: EntryLine) {
  const { accounts } = state
  const isMissing = preset && !accounts.some(({ id }) => id === preset.account_id)
  return byId(isMissing ? [...accounts, { ...preset, id: preset.account_id }] : accounts)
}

const rows = () => $$('#entryLines tr')
const accountBox = (row: HTMLElement) => need('[data-combo]', row)
const amountBoxes = (row: HTMLElement) => $$<HTMLInputElement>('[data-amount]', row)

function readLine(row: HTMLElement) {
  const [debit = 0, credit = 0] = amountBoxes(row).map((box) => cents(box.value) ?? 0)
  return { accountId: Number(value('select', row)) || null, debit, credit, memo: value('[id^=memo]', row) }
}

/** What is posted: the lines that carry an amount. */
const filledLines = () =>
  rows()
    .map(readLine)
    .filter(({ debit, credit }) => debit !== 0 || credit !== 0)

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
      ${
        difference === 0
          ? html`<span>Balanced <b>${isBalanced ? '✓' : '—'}</b></span>`
          : html`<span>Out by <b>${money(Math.abs(difference))}</b></span>`
      }
      <span class="hint">${hint}</span>`,
  )
  need<HTMLButtonElement>('#post').disabled = !isBalanced || !hasAccounts
}

/** A line is a debit or a credit: typing one empties the other, which may have been filled in for the person. */
function keepOneSide(typedIn: HTMLInputElement): void {
  if (!typedIn.matches('[data-amount]') || !typedIn.value.trim()) return
  for (const box of amountBoxes(lineOf(typedIn))) {
    if (box !== typedIn) Object.assign(box, { value: '', ariaInvalid: null })
  }
}

/** Whether a line has room for the amount that the others lack. */
const isEmpty = (row: HTMLElement) => amountBoxes(row).every((box) => !box.value.trim() || cents(box.value) === 0)

/** Writes into an empty line whatever the other lines lack. */
function autoBalance(row: HTMLElement): void {
  if (!isEmpty(row)) return
  const { difference } = sums(row)
  const [debit, credit] = amountBoxes(row)
  if (difference > 0 && credit) credit.value = money(difference)
  if (difference < 0 && debit) debit.value = money(-difference)
  recompute()
}

function balanceIt(): void {
  if (sums().difference === 0) return
  const row = rows().find(isEmpty) ?? addLine()
  autoBalance(row)
  accountBox(row).focus()
}

const addLine = () => appendLine(need('#entryLines'), lineRow())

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
 * The way through an entry: from the memo to the first account, from an account to its amount, from an amount to the
 * next line, and from a whole entry to its Post button.
 */
function nextOf(field: HTMLElement): HTMLElement | null {
  if (field.id === 'entryDate') return need('#entryMemo')
  if (field.id === 'entryMemo') return accountBox(need('#entryLines tr'))
  const row = lineOf(field)
  if (field.matches('[data-amount]')) {
    const following = row.nextElementSibling as HTMLElement | null
    if (following) return accountBox(following)
    const button = need<HTMLButtonElement>('#post')
    return button.disabled ? accountBox(addLine()) : button
  }
  if (field.matches('[data-combo]') && !readLine(row).accountId) return null
  return need('[data-amount]', row)
}
