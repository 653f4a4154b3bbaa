/** Interest that is paid back together with a loan, where the bank names both sums: "TILGUNG 450,00 ZINSEN 50,00". */
import type { BankRow } from './bank-rows'

const SUM = '\\d+(?:[., ]\\d{3})*[.,]\\d\\d(?!\\d)'
const WORDS =
  'interest|zins|int[ée]r[êeé]t|intere[sc]|juros|rente|r[äa]nta|renta|odset|úrok|kamat|korko|faiz|процент|τόκ'
const INTEREST = new RegExp(`(?:${WORDS})\\p{L}*\\D{0,9}(${SUM})`, 'iu')

/** The cents that are interest; 0 where the bank does not tell. */
export function interestIn({ description, amount_cents }: Pick<BankRow, 'description' | 'amount_cents'>): number {
  const centsOf = (sum: string) => Number(sum.replace(/\D/g, ''))
  const interest = centsOf(INTEREST.exec(description)?.[1] ?? '')
  const sums = description.match(new RegExp(SUM, 'g')) ?? []
  return interest > 0 && sums.some((sum) => -amount_cents === interest + centsOf(sum)) ? interest : 0
}
