/** The sums that the bank's text names, such as those of a loan that is paid back: "TILGUNG 450,00 ZINSEN 50,00". */
import { sumOf } from '../../ledger/money'
import { remembering } from '../../remembering'
import type { BankRow } from '../bank-rows'

const SUM = '\\d+(?:[., ]\\d{3})*[.,]\\d\\d(?!\\d)'
const SUMS = new RegExp(SUM, 'g')
const WORDS =
  'interest|zins|int[ée]r[êeé]t|intere[sc]|juros|rente|r[äa]nta|renta|odset|úrok|kamat|korko|faiz|процент|τόκ'
const sumAfter = (words: string) => new RegExp(`(?:${words})\\p{L}*\\D{0,9}(${SUM})`, 'iu')
const INTEREST = sumAfter(WORDS)
const PAID_BACK = sumAfter('\\bcap(?:ital)?\\b|tilgung|principal|amorti')

const centsOf = (sum: string): number => Number(sum.replace(/\D/g, ''))

/** They are asked for with each thing that a row may be. */
export const sumsIn = remembering((description): number[] => (description.match(SUMS) ?? []).map(centsOf))

/** The cents that are interest, with what else a loan costs; 0 where the bank does not tell. */
export function interestIn({ description, amount_cents }: Pick<BankRow, 'description' | 'amount_cents'>): number {
  const after = (words: RegExp) => centsOf(words.exec(description)?.[1] ?? '')
  const sums = sumsIn(description)
  // Such as "DONT CAP 361,20 ASS. 14,20 INT. 37,18".
  if (after(PAID_BACK) && sumOf(sums, (cents) => cents) === -amount_cents) return -amount_cents - after(PAID_BACK)
  const interest = after(INTEREST)
  return interest > 0 && sums.some((cents) => -amount_cents === interest + cents) ? interest : 0
}
