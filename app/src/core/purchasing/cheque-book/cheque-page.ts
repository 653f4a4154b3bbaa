/**
 * The pages of a cheque run. Each cheque is printed on a sheet of Letter cheque paper, with two stubs below it. All
 * positions are fixed, since the paper is preprinted and the envelope has a window.
 */
import { isDay } from '../../dates'
import { filedAt } from '../../folder/file-names'
import { html, type Markup } from '../../html'
import { type Books, value } from '../../ledger/books'
import { formatMoney } from '../../ledger/money'
import type { Letterhead } from '../../printing/letterhead'
import { CHEQUE_STYLE } from './cheque-style'
import type { ChequeRow, ChequeView } from './cheques'

/** A cheque as it is printed. */
export interface ChequeFace {
  number: number
  date: string
  payee: string
  amount: number
  words: string
  memo: string
  bank: { code: string; name: string }
  company: { name: string; address: string }
  /** The bills that it pays. */
  stub: { reference: string; date: string; amount: number }[]
  status: ChequeRow['status']
}

type Company = Pick<Letterhead, 'name' | 'address'>

export const checkFace = ({ bill, ...cheque }: ChequeView, { name, address }: Company): ChequeFace => ({
  number: cheque.check_number,
  date: cheque.check_date,
  payee: cheque.payee,
  amount: cheque.amount_cents,
  words: cheque.words,
  memo: cheque.memo,
  bank: { code: cheque.bank_code, name: cheque.bank_name },
  company: { name, address: address ?? '' },
  stub: bill ? [{ reference: bill.reference || `bill #${bill.id}`, date: bill.bill_date, amount: bill.paid }] : [],
  status: cheque.status,
})

/** Corrects the position for a printer, in millimetres to the right and down. */
export interface Offsets {
  offsetX?: number | null
  offsetY?: number | null
}

export function renderChecksHtml(faces: ChequeFace[], { offsetX, offsetY }: Offsets = {}): string {
  return html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Cheques</title>
${CHEQUE_STYLE}
<style>.content { transform: translate(${millimetres(offsetX)}mm, ${millimetres(offsetY)}mm); }</style>
</head>
<body>
${faces.map(
  (face) => html`<div class="sheet"><div class="content">
${cheque(face)}
${stub(face, 'Remittance advice')}
${stub(face, 'Your copy')}
</div></div>
`,
)}
</body>
</html>
`.text
}

/** An offset in millimetres; 0 for anything that is no number. */
const millimetres = (offset: unknown): number => (Number.isFinite(Number(offset)) ? Number(offset) : 0)

/** Above these, in cents and in characters, an amount or a name is printed smaller to fit its place. */
const MILLION = 100_000_000
const LONG_NAME = 60

const cheque = ({ company, ...face }: ChequeFace): Markup => html`<section class="cheque">
  <div class="company"><b>${company.name}</b><br>${company.address}</div>
  <div class="number">No. ${face.number}</div>
  <div class="date"><span class="label">Date</span> ${longDate(face.date)}</div>
  <div class="payee"><span class="label">Pay to the order of</span><b class="${face.payee.length > LONG_NAME && 'long'}">${face.payee}</b></div>
  <div class="figures ${face.amount >= MILLION && 'long'}">$ ${formatMoney(face.amount)}</div>
  <div class="words"><span>${face.words}</span><span class="label">Dollars</span></div>
  <div class="memo"><span class="label">Memo</span> ${face.memo}</div>
  <div class="signature"><span class="label">Authorised signature</span></div>
  ${face.status === 'void' && html`<div class="void">VOID</div>`}
</section>`

const stub = ({ company, ...face }: ChequeFace, name: string): Markup => html`<section class="stub">
  <header><span>${company.name}</span><span class="code">No. ${face.number}</span><span>${longDate(face.date)}</span></header>
  <table>
    <thead><tr><th>Invoice</th><th>Dated</th><th class="figure">Paid</th></tr></thead>
    <tbody>${
      face.stub.length
        ? face.stub.map(
            ({ reference, date, amount }) =>
              html`<tr><td class="code">${reference}</td><td>${longDate(date)}</td><td class="figure">${formatMoney(amount)}</td></tr>`,
          )
        : html`<tr><td colspan="3">${face.memo || '—'}</td></tr>`
    }</tbody>
    <tfoot><tr><td colspan="2">Total</td><td class="figure">${formatMoney(face.amount)}</td></tr></tfoot>
  </table>
  <footer>${name} · ${face.payee}</footer>
</section>`

const LONG_DATE = new Intl.DateTimeFormat('en-US', { dateStyle: 'long', timeZone: 'UTC' })

/** A date as "March 5, 2025". One that does not exist stays as it was written. */
const longDate = (date: string): string => (isDay(date) ? LONG_DATE.format(Date.parse(date)) : date)

/**
 * The path for the PDF of a run. Its name has the first and the last cheque number, and the id of the bank account if
 * another account has a cheque with the same number.
 */
export function chequeRunPath(db: Books, run: ChequeView[]): string {
  const [first, last] = [run[0], run.at(-1)] as [ChequeView, ChequeView]
  const namesake = value(
    db,
    'SELECT 1 FROM checks WHERE check_number = ? AND bank_account_id <> ?',
    first.check_number,
    first.bank_account_id,
  )
  const name = `checks-${first.check_number}-${last.check_number}`
  return filedAt('Checks', first.check_date, namesake ? `${name}-${first.bank_account_id}` : name)
}
