/** The lines of a sales document while they are typed, and what they come to. Every such document types them here. */
import type { Answer } from '../../api'
import {
  $,
  $$,
  accountsOf,
  amountInput,
  appendLine,
  byCode,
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
  parseHours,
  removeButton,
  select,
  textInput,
  value,
} from '../frame'

/** A line as the engine takes it. */
export interface TypedLine {
  itemCode: string | null
  description: string
  /** Thousandths. */
  qty: number
  /** Cents for one unit. */
  unitPrice: number
  taxable: boolean
  revenueAccountCode: string | null
}

export interface LinesForm {
  /** What may be sold. Without any, the lines have no choice of an item. */
  items: Answer<'items:list'>
  /** The lines to begin with, in place of a blank one. */
  lines?: Partial<TypedLine>[]
  /** What an empty description asks for. */
  placeholder: string
  /**
   * The field that the document's tax rate is typed into, in percent. A document without one is only agreed upon: its
   * lines have no account and no tax yet, but each has its price.
   */
  taxField?: string
  /** Where every line goes, while that is not the person's to choose: none has an account or a tax of its own then. */
  goesTo?(): string | null
  /** The strip under the lines. */
  totals(sums: Sums): Markup
}

export interface Sums {
  subtotal: number
  tax: number
  total: number
}

export interface TypedDocument {
  lines: TypedLine[]
  taxRateBp: number
}

/** Draws the lines and gives the function that reads them. It refuses what cannot be read, and leaves out blank lines. */
export function drawLines(place: HTMLElement, form: LinesForm): () => TypedDocument {
  draw(
    place,
    html`${table(form)}
      <div class="sales-sums">
        <button class="btn sm" id="addLine">Add line</button>
        <span class="totals" role="status"></span>
      </div>`,
  )
  const body = need('tbody', place)
  const taxField = form.taxField ? need<HTMLInputElement>(form.taxField) : null
  const recompute = () => {
    if (form.goesTo) fixAccounts(place, form.goesTo())
    draw(need('.totals', place), form.totals(sumsOf(rowsIn(body), taxField)))
  }
  const addLine = () => {
    const row = appendLine(body, lineRow(form, {}))
    recompute()
    return row
  }

  for (const typed of [body, taxField]) typed?.addEventListener('input', recompute)
  body.addEventListener('change', ({ target }) => {
    if (!(target as Element).matches('.item select')) return
    fillFromItem(lineOf(target), form.items)
    recompute()
  })
  onRemove(body, (row) => {
    removeLine(row, addLine)
    recompute()
  })
  onClick('#addLine', () => firstBox(addLine())?.focus(), place)
  goOnWithEnter(need('.sheet-body'), (field) => nextOf(field, body, addLine))
  recompute()

  return () => ({ lines: readLines(rowsIn(body), form), taxRateBp: readRate(taxField) })
}

const table = (form: LinesForm): Markup => html`<table class="entry sales-lines" aria-label="Lines">
  <thead>
    <tr>
      ${form.items.length > 0 && html`<th class="item">Item</th>`}
      <th>Description</th>${form.taxField && html`<th class="account">Revenue account</th>`}<th class="n qty">Qty</th>
      <th class="n">Rate</th><th class="n">Amount</th>${form.taxField && html`<th class="tax">Tax</th>`}<td></td>
    </tr>
  </thead>
  <tbody>${(form.lines ?? [{}]).map((line) => lineRow(form, line))}</tbody>
</table>`

function fixAccounts(place: HTMLElement, goesTo: string | null): void {
  need('th.account', place).textContent = goesTo ?? 'Revenue account'
  for (const control of $$<HTMLInputElement>(':is([id^=account], [id^=taxed])', place))
    control.disabled = goesTo !== null
}

let linesMade = 0

function lineRow({ items, placeholder, taxField }: LinesForm, line: Partial<TypedLine>): Markup {
  const id = ++linesMade
  return html`<tr>
    ${items.length > 0 && html`<td class="item">${combo(`item${id}`, byCode(items), line.itemCode, { label: 'Item', placeholder: 'Item' })}</td>`}
    <td>${textInput(`what${id}`, line.description, { label: 'Description', placeholder })}</td>
    ${taxField && html`<td>${select(`account${id}`, byCode(accountsOf('revenue')), line.revenueAccountCode, { label: 'Revenue account' })}</td>`}
    <td>${textInput(`qty${id}`, String((line.qty ?? 1000) / 1000), { label: 'Qty', class: 'num' })}</td>
    <td>${amountInput(`rate${id}`, line.unitPrice, { label: 'Rate', placeholder: '0.00' })}</td>
    <td class="n amount"></td>
    ${taxField && html`<td class="tax"><input type="checkbox" id="taxed${id}" aria-label="Tax" ${(line.taxable ?? true) && 'checked'}></td>`}
    <td>${removeButton()}</td>
  </tr>`
}

const rowsIn = (body: HTMLElement) => $$('tr', body)
const firstBox = (row: Element) => $('input', row)

/** There is always a line to type in. */
function removeLine(row: HTMLElement, addLine: () => HTMLElement): void {
  const next = row.nextElementSibling ?? row.previousElementSibling ?? addLine()
  row.remove()
  firstBox(next)?.focus()
}

/** What stands on a line. Null is what cannot be read. */
function readLine(row: HTMLElement) {
  const rate = value('[id^=rate]', row)
  return {
    itemCode: $<HTMLSelectElement>('.item select', row)?.value || null,
    description: value('[id^=what]', row),
    qty: parseHours(value('[id^=qty]', row)),
    unitPrice: rate ? cents(rate) : 0,
    taxable: $<HTMLInputElement>('[id^=taxed]', row)?.checked ?? true,
    revenueAccountCode: $<HTMLSelectElement>('[id^=account]', row)?.value ?? null,
  }
}

/** What a line comes to, rounded as the engine rounds it. */
const amountOf = ({ qty, unitPrice }: ReturnType<typeof readLine>) => Math.round(((qty ?? 0) * (unitPrice ?? 0)) / 1000)

function sumsOf(rows: HTMLElement[], taxField: HTMLInputElement | null): Sums {
  let subtotal = 0
  let taxableBase = 0
  for (const row of rows) {
    const line = readLine(row)
    const amount = amountOf(line)
    need('.amount', row).textContent = money(amount)
    subtotal += amount
    if (line.taxable) taxableBase += amount
  }
  const tax = Math.round((taxableBase * (rateOf(taxField) ?? 0)) / 10_000)
  return { subtotal, tax, total: subtotal + tax }
}

function readLines(rows: HTMLElement[], { taxField }: LinesForm): TypedLine[] {
  const lines: TypedLine[] = []
  for (const [index, row] of rows.entries()) {
    const line = readLine(row)
    const { description, itemCode, qty, unitPrice } = line
    if (!description && !itemCode && unitPrice === 0) continue
    if (!qty) throw new Error(`Line ${index + 1}: how many?`)
    const isPriced = taxField || value('[id^=rate]', row)
    if (unitPrice === null || unitPrice < 0 || !isPriced) throw new Error(`Line ${index + 1}: what does it cost?`)
    lines.push({ ...line, qty, unitPrice })
  }
  return lines
}

/** Percent as basis points, or null. An empty field is no tax, and so is one that cannot be filled in. */
function rateOf(taxField: HTMLInputElement | null): number | null {
  if (!taxField || taxField.disabled) return 0
  const percent = Number(taxField.value.replace('%', ''))
  return percent >= 0 ? Math.round(percent * 100) : null
}

function readRate(taxField: HTMLInputElement | null): number {
  const rate = rateOf(taxField)
  if (rate === null) throw new Error('The sales tax is a percentage, such as 8.25.')
  return rate
}

/** An item brings its price, its account and whether it is taxed; its name too, unless something else was typed. */
function fillFromItem(row: HTMLElement, items: LinesForm['items']): void {
  const item = items.find(({ code }) => code === value('.item select', row))
  if (!item) return
  const description = need<HTMLInputElement>('[id^=what]', row)
  if (!description.value || items.some(({ name }) => name === description.value)) description.value = item.name
  need<HTMLInputElement>('[id^=rate]', row).value = money(item.unit_price_cents)
  const [account, taxed] = [$<HTMLSelectElement>('[id^=account]', row), $<HTMLInputElement>('[id^=taxed]', row)]
  if (account) account.value = item.revenue_code
  if (taxed) taxed.checked = item.taxable === 1
}

const fieldsIn = (place: HTMLElement) => $$(':is(input, select, textarea):not([hidden], :disabled)', place)

/** The way through a document: from a chosen item to its quantity, from the last rate to a new line, else in order. */
function nextOf(field: HTMLElement, body: HTMLElement, addLine: () => HTMLElement) {
  const row = body.contains(field) ? lineOf(field) : null
  if (row && field.matches('.item input') && value('.item select', row)) return need('[id^=qty]', row)
  if (row && field.matches('[id^=rate]')) {
    const following = row.nextElementSibling ?? (readLine(row).description ? addLine() : null)
    if (following) return firstBox(following)
  }
  // A further line that stays blank ends them.
  const isEnd = row?.previousElementSibling && field.matches('[id^=what]') && !value('[id^=what]', row)
  const fields = fieldsIn(need('.sheet-body'))
  return fields[fields.indexOf((isEnd && fieldsIn(row).at(-1)) || field) + 1]
}
