/** The sales tax return on the accrual basis: tax counts when the invoice is issued. */
import { sumOf } from '../../core/ledger/money'
import type { SalesTaxReturn } from '../../core/sales/tax/sales-tax'
import { acct, counted, empty, html, list, type Markup, money, note, panel, percent, sumLine, table } from '../frame'
import { atZeroNote } from './tax-at-zero'
import { withoutInvoiceNote } from './tax-without-invoice'

export const accrualReturn = (report: SalesTaxReturn): Markup => {
  const { byRate, creditRows, rows, voidedRows } = report
  return html`${tieBackNote(report)} ${withoutInvoiceNote(report)} ${figures(report)}
    ${atZeroNote(byRate.find(({ rateBp }) => rateBp === 0)?.taxable ?? 0)} ${howToPay(report)}
    ${byRate.length > 1 && panel('By rate', ratesOf(report))}
    ${creditRows.length > 0 && panel('Credited back in this period', creditsOf(report))}
    ${voidedRows.length > 0 && panel('Voided in this period', voidedOf(report))}
    ${panel(rows.length > 0 && 'The invoices behind it', invoicesOf(report))}
    ${note(
      html`<b>Accrual basis.</b> Tax is counted when the invoice was issued, which is when the liability was recorded and
        what most filers report on. If you have elected to report on the cash basis, you need tax counted when the money
        arrived, which is a different figure from this one.
        ${byRate.length > 1 && 'One rate per invoice, so an invoice spanning two jurisdictions is not something this can represent.'}`,
    )}`
}

function tieBackNote(report: SalesTaxReturn): Markup {
  const { payable, creditedInPeriod, broughtInPeriod, taxWithoutInvoice } = report
  const { chargedOnInvoices, creditedOnNotes, remitted, expected, difference, broughtIn } = withoutPaidOff(report)
  const account = `${payable.code} ${payable.name}`
  if (difference === 0) {
    return note(
      html`<b>The return agrees with the books.</b> ${money(chargedOnInvoices)} of tax charged on invoices, less
        ${money(creditedOnNotes)} credited back and ${money(remitted)} already paid over, is exactly the
        ${money(payable.balance)} sitting in ${account}.`,
      'ok',
    )
  }
  const known = [
    taxWithoutInvoice > 0 && html`the ${money(taxWithoutInvoice)} of tax on income without an invoice`,
    broughtIn > 0 && html`the ${money(broughtIn)} that you owed when you came over to these books`,
    broughtIn < 0 && html`the ${money(-broughtIn)} that you had paid ahead when you came over to these books`,
  ].filter((part) => part !== false)
  if (difference === taxWithoutInvoice + broughtIn) {
    return note(
      html`<b>The return agrees with the books,</b> but for ${known[0]}${known[1] && html`, and ${known[1]}`}.`,
      'ok',
    )
  }
  // An opening balance or takings without an invoice, which have a note of their own, must not raise the alarm.
  if (difference > 0 && creditedInPeriod <= taxWithoutInvoice + Math.max(0, broughtInPeriod)) {
    return note(
      html`<b>Over the years, ${money(difference)} more went to ${account} than the invoices explain,</b>
        ${
          taxWithoutInvoice > 0
            ? 'but in this period only the tax on income without an invoice did. The rest'
            : 'but nothing did so in this period. It'
        }
        may be what you owed when these books began, or tax on older takings without an invoice.`,
    )
  }
  return note(
    html`<b>The return does not agree with the books, by ${money(Math.abs(difference))}.</b> The invoices account for
      ${money(expected)} of tax owed, but ${account} holds ${money(payable.balance)}. Something reached that account
      without going through an invoice (usually a journal entry or a misposted payment), so check it before filing
      anything.`,
    'bad',
  )
}

/** What was owed at the move is paid first. From then on it explains nothing, and is not named any more. */
function withoutPaidOff({ tieBack }: SalesTaxReturn): SalesTaxReturn['tieBack'] {
  const { agrees, broughtIn, remitted, expected, difference } = tieBack
  if (agrees || broughtIn <= 0 || remitted < broughtIn) return tieBack
  return {
    ...tieBack,
    remitted: remitted - broughtIn,
    expected: expected + broughtIn,
    difference: difference - broughtIn,
    broughtIn: 0,
  }
}

function figures({ charged, credited, voidedRows, totals, remitted, payable, to }: SalesTaxReturn): Markup {
  const voidedGross = sumOf(voidedRows, ({ gross }) => gross)
  const voidedTax = sumOf(voidedRows, ({ tax }) => tax)
  return html`<table class="statement" aria-label="The return">
    <tbody>
      ${sumLine('Sales invoiced', money(charged.gross))}
      ${credited.gross !== 0 && sumLine(`Credited back on ${counted(credited.notes, 'credit note')}`, acct(-credited.gross), 'dim')}
      ${voidedGross !== 0 && sumLine(`Voided, of earlier periods (${voidedRows.length})`, acct(-voidedGross), 'dim')}
      ${sumLine('Total sales', money(totals.gross))} ${sumLine('Exempt sales', money(totals.exempt))}
      ${sumLine('Taxable sales', money(totals.taxable), 'total')}
      ${(credited.tax !== 0 || voidedTax !== 0) && sumLine('Tax charged, before credits', money(charged.tax), 'dim')}
      ${credited.tax !== 0 && sumLine('Tax credited back', acct(-credited.tax), 'dim')}
      ${voidedTax !== 0 && sumLine('Tax on what was voided', acct(-voidedTax), 'dim')}
      ${sumLine('Tax charged', money(totals.tax), 'total')}
      ${remitted !== 0 && sumLine('Paid over to the state in this period', money(remitted), 'dim')}
      ${sumLine(`In ${payable.code} ${payable.name} as at ${to}`, money(payable.balance), 'dim')}
    </tbody>
  </table>`
}

const howToPay = (report: SalesTaxReturn): Markup | false => {
  const { payable, due, taxWithoutInvoice, oldBooksUntil } = report
  const toPay = oldBooksUntil === null ? due + Math.max(0, taxWithoutInvoice) : 0
  const account = `${payable.code} ${payable.name}`
  return (
    (toPay > 0 || payable.balance > 0) &&
    note(
      html`${toPay > 0 && amountToPay(report, toPay)}
        <b>Once you have paid the state,</b> post the payment to ${account}: when you review the bank statement, or in the
        journal, with that account as the debit and your bank as the credit.`,
    )
  )
}

const amountToPay = ({ payable, remitted }: SalesTaxReturn, toPay: number): Markup =>
  html`<b>Pay the state ${money(toPay)} for this period.</b>
    ${
      payable.balance !== toPay &&
      `The ${money(payable.balance)} in ${payable.code} ${payable.name} counts all periods and payments so far.`
    }
    ${remitted > 0 && `If some of the ${money(remitted)} paid over was for this one, take that off.`}`

const ratesOf = ({ byRate }: SalesTaxReturn): Markup =>
  table({
    label: 'By rate',
    rows: byRate,
    columns: [
      { head: 'Rate', cell: ({ rateBp }) => percent(rateBp) },
      { head: 'Invoices', class: 'n', cell: ({ invoices }) => invoices },
      { head: 'Taxable', class: 'n', cell: ({ taxable }) => money(taxable) },
      { head: 'Tax', class: 'n', cell: ({ tax }) => money(tax) },
    ],
  })

const creditsOf = ({ creditRows }: SalesTaxReturn): Markup =>
  list({
    label: 'Credited back in this period',
    rows: creditRows,
    columns: [
      { head: 'Number', class: 'mono', cell: (credit) => credit.number },
      { head: 'Date', class: 'mono', cell: (credit) => credit.date },
      { head: 'Customer', cell: (credit) => credit.customer },
      {
        head: 'Why',
        class: 'dim',
        cell: ({ kind, reason }) => (kind === 'writeoff' ? 'written off, no tax reversed' : reason),
      },
      { head: 'Taxable', class: 'n', cell: ({ taxable }) => `(${money(taxable)})` },
      { head: 'Tax', class: 'n', cell: ({ tax }) => (tax ? acct(-tax) : '—') },
    ],
  })

const voidedOf = ({ voidedRows }: SalesTaxReturn): Markup =>
  list({
    label: 'Voided in this period',
    rows: voidedRows,
    columns: [
      { head: 'Number', class: 'mono', cell: (document) => document.number },
      { head: 'Voided', class: 'mono', cell: (document) => document.date },
      { head: 'Customer', cell: (document) => document.customer },
      { head: 'Taxable', class: 'n', cell: ({ taxable }) => acct(-taxable) },
      { head: 'Tax', class: 'n', cell: ({ tax }) => (tax ? acct(-tax) : '—') },
    ],
  })

const invoicesOf = ({ rows }: SalesTaxReturn): Markup =>
  list({
    label: 'The invoices behind it',
    rows,
    columns: [
      { head: 'Number', class: 'mono', cell: (invoice) => invoice.number },
      { head: 'Date', class: 'mono', cell: (invoice) => invoice.date },
      { head: 'Customer', cell: (invoice) => invoice.customer },
      { head: 'Rate', class: 'n', cell: ({ rateBp }) => percent(rateBp) },
      { head: 'Taxable', class: 'n', cell: ({ taxable }) => money(taxable) },
      { head: 'Exempt', class: 'n dim', cell: ({ exempt }) => money(exempt) },
      { head: 'Tax', class: 'n', cell: ({ tax }) => money(tax) },
    ],
    empty: empty(
      'No issued invoices in that period.',
      'Drafts and voided invoices are left out: a draft has charged nobody anything, and a void has been reversed in the books.',
    ),
  })
