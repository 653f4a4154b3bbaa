/** Warnings in sentences before a company is imported: about its balances, and about its open invoices and bills. */
import { counted } from '../counted'
import { formatMoney, sumOf } from '../ledger/money'
import type { Exports } from './exported/exports'
import type { LeftOut } from './exported/open-items-report'
import { type Opening, SUSPENSE } from './opening-entry'
import type { Owed } from './planned-documents'

const ADDED_UP =
  'These balances were added up from the transactions in the QuickBooks file, not read from a trial balance report. Print the Trial Balance in QuickBooks as at the cutover date and check it against the figures below before accepting.'

/** How many classes are named. */
const CLASSES_MAX = 20

export const balanceWarnings = (
  { asAt, classes, ...exports }: Exports,
  cutover: string,
  areAddedUp: boolean,
): string[] =>
  [
    areAddedUp && ADDED_UP,
    asAt !== null &&
      cutover !== '' &&
      asAt !== cutover &&
      `The trial balance is as at ${asAt}, and the cutover date is ${cutover}. Go back and change the date, unless these really are the balances of that day.`,
    exports.openInvoices?.isOther &&
      'The A/R Aging Detail has no invoices, but bills. Go back, and choose the report of what customers owe.',
    exports.openBills?.isOther &&
      'The A/P Aging Detail has no bills, but invoices. Go back, and choose the report of what you owe to vendors.',
    classes.length > 0 &&
      `Classes do not come over: ${classes.slice(0, CLASSES_MAX).join(', ')}${classes.length > CLASSES_MAX ? ' …' : ''}. Afterwards, press Classes on the chart of accounts to make those that you still use.`,
  ].filter((warning) => typeof warning === 'string')

export function documentWarnings(receivables: Owed, payables: Owed, opening: Opening, cutover: string): string[] {
  const { unexplained, holding } = opening
  const invoices = receivables.documents.length
  const asAt = cutover || 'the cutover'
  return [
    dueTooEarly([...receivables.mended, ...payables.mended]),
    receivables.difference !== 0 && differs(receivables, 'Accounts Receivable', `the invoices open at ${asAt}`),
    payables.difference !== 0 && differs(payables, 'Accounts Payable', `the bills unpaid at ${asAt}`),
    datedLater(receivables, payables, cutover),
    creditsOf(receivables, payables),
    unexplained > 0 &&
      `${formatMoney(unexplained)} could not be explained by the trial balance and the open documents together, so it sits in ${holding.suspense} ${SUSPENSE}. The books balance and can be worked in; that account should be empty before the first set of accounts is signed off.`,
    invoices > 0 &&
      `${counted(invoices, 'open invoice is brought in with its QuickBooks number', 'open invoices are brought in with their QuickBooks number')} in the memo. This program numbers its own invoices in one unbroken sequence, so the old numbers cannot be reused as numbers.`,
  ].filter((warning) => warning !== false)
}

function dueTooEarly(mended: string[]): string | false {
  const notes = mended.join('; ')
  if (mended.length === 1) {
    return `1 document was due before it was issued in QuickBooks, which cannot be true. It has been imported as due on receipt: ${notes}.`
  }
  return (
    mended.length > 0 &&
    `${mended.length} documents were due before they were issued in QuickBooks, which cannot be true. They have been imported as due on receipt: ${notes}.`
  )
}

function differs(owed: Owed, account: string, documents: string): string {
  const [balance, total, difference] = [
    owed.balance,
    owed.openingTotal - owed.openingCredits,
    Math.abs(owed.difference),
  ].map(formatMoney)
  const less = owed.openingCredits > 0 ? ', less the credits,' : ''
  return `${account} does not agree. The trial balance says ${balance}, ${documents}${less} add up to ${total}, a difference of ${difference}. ${whyApart(owed.leftOut)} It has been posted to ${SUSPENSE} so the books balance; clear it when you know what it is.`
}

function creditsOf(...sides: Owed[]): string | false {
  const credits = sides.flatMap((owed) => owed.credits)
  const worth = formatMoney(sumOf(credits, ({ amount }) => amount))
  return (
    credits.length > 0 &&
    `${counted(credits.length, 'credit')} worth ${worth} ${credits.length === 1 ? 'is' : 'are'} set against nothing yet, and will be on the screen Credit notes. Set each against an invoice or a bill there, or refund it.`
  )
}

/** Possible reasons for a difference. Only those that are true of the file are mentioned. */
function whyApart(leftOut: LeftOut | null): string {
  if (!leftOut) return 'Check that both reports are as at the cutover date.'
  const { credits, creditTotal, unreadable, undated, otherTypes } = leftOut
  const parts = [
    credits > 0 &&
      `${counted(credits, 'credit')} worth ${formatMoney(-creditTotal)} (negative balances, which the trial balance counts and an unpaid document cannot)`,
    unreadable > 0 && `${counted(unreadable, 'row')} whose amount could not be read`,
    undated > 0 && `${counted(undated, 'row')} whose date could not be read`,
    otherTypes === 1 && '1 row that is a payment or a credit rather than an open document',
    otherTypes > 1 && `${otherTypes} rows that are payments or credits rather than open documents`,
  ].filter(Boolean)
  return parts.length > 0
    ? `The aging had ${parts.join(', ')} left out of that total. Check those against the difference before re-running anything.`
    : 'Nothing was left out of the aging, so the likely cause is that the two reports are as at different dates.'
}

function datedLater(receivables: Owed, payables: Owed, cutover: string): string | false {
  const invoices = receivables.documents.length - receivables.openingCount
  const bills = payables.documents.length - payables.openingCount
  const later = [invoices > 0 && counted(invoices, 'invoice'), bills > 0 && counted(bills, 'bill')].filter(Boolean)
  return (
    later.length > 0 &&
    `${later.join(' and ')} in the aging ${invoices + bills === 1 ? 'is' : 'are'} dated after ${cutover}, so the aging was run later than the trial balance. They are imported at their own dates and left out of the opening balance, which is where they belong.`
  )
}
