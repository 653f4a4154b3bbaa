/** Matches imported receipts to rows of bank and card statements, and to purchases that are posted already. */
import type { Answer } from '../../api'
import {
  amountField,
  api,
  type Drawable,
  deed,
  done,
  draw,
  html,
  linky,
  type Markup,
  money,
  offer,
  sentence,
  whenDrawn,
} from '../frame'

type Receipt = Answer<'phone:unmatched'>[number]
type Found = Answer<'phone:suggest'>

export const receiptsToMatch = (
  receipts: Receipt[],
): Markup => html`<p class="panel-lead dim">A photograph on its own is a filed
    piece of paper. Type what it came to and this will look for the bank or card row it already is, so the purchase is not
    entered twice. Nothing here posts anything.</p>
  <table aria-label="Receipts waiting to be matched">
    <thead><tr><th>Receipt</th><th>Taken</th><th class="n">Amount</th><td></td></tr></thead>
    <tbody>${receipts.map(receiptRows)}</tbody>
  </table>`

/** The typed amounts of receipts that are not matched yet. They are kept because the list is often redrawn. */
const typed = new Map<number, number | null>()

/** The row of a receipt, and a second row for the bank rows that fit. */
function receiptRows({
  id: documentId,
  note,
  original_name: name,
  dated_on: date,
  rel_path: relPath,
}: Receipt): Markup {
  const amount = amountField('Amount', typed.get(documentId) ?? null, { placeholder: '0.00' }).whenChanged(
    ({ valueIfAny }) => typed.set(documentId, valueIfAny),
  )
  let show: (found: Drawable) => void

  async function find(): Promise<void> {
    const amountCents = amount.held && amount.value
    if (!amountCents) {
      show(html`<span class="dim">Type what the receipt came to and this will look for it.</span>`)
      amount.focus()
      return
    }
    const found = await api('phone:suggest', { documentId, amountCents })
    show(candidates(documentId, found))
  }

  return html`<tr>
      <td>${linky(
        note || name || 'a receipt',
        offer('docs:open', () => api('docs:open', { relPath })),
      )}</td>
      <td class="dim">${date}</td>
      <td class="typed">${amount}</td>
      <td class="acts">${deed('phone:suggest', 'Find it', find, 'sm primary')}</td>
    </tr>
    <tr hidden ${whenDrawn((row) => {
      show = (found) => {
        row.hidden = false
        draw(row, html`<td colspan="4" role="status">${found}</td>`)
      }
    })}></tr>`
}

const candidates = (documentId: number, { message, candidates, booked }: Found): Markup =>
  html`<p class="dim">${sentence(message)}</p>
    ${candidates.map(({ rowId, ...row }) => candidate(row, () => attachToRow(documentId, rowId)))}
    ${booked.length > 0 && candidates.length > 0 && html`<p class="dim">In your books already, without a receipt:</p>`}
    ${booked.map(({ entryId, ...entry }) => candidate(entry, () => attachToEntry(documentId, entryId)))}`

const candidate = (
  { date, description, amountCents }: Omit<Found['booked'][number], 'entryId'>,
  choose: () => unknown,
): Markup => html`<p>${date} ${description || '(no description)'} <b>${money(Math.abs(amountCents))}</b>
    ${deed('phone:attach', 'That one', choose, 'sm')}</p>`

async function attachToRow(documentId: number, rowId: number): Promise<void> {
  await api('phone:attach', { documentId, rowId })
  await done('Put against that row. Classify and post it like any other.')
}

async function attachToEntry(documentId: number, entryId: number): Promise<void> {
  await api('phone:attach', { documentId, entryId })
  await done('Filed with that transaction. It was posted already.')
}
