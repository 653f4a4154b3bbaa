/** Interest that is paid back together with a loan. Some banks name both sums: "TILGUNG 450,00 ZINSEN 50,00". */
import type { BankRow } from './bank-rows'

const WORDS =
  'interest|zins|int[ée]r[êeé]t|intere[sc]|juros|rente|r[äa]nta|renta|odset|úrok|kamat|korko|faiz|процент|τόκ'
const NAMED = new RegExp(`(?:${WORDS})\\p{L}*\\D{0,9}(\\d[\\d., ]*[.,]\\d\\d)(?!\\d)`, 'iu')

/** The cents of a payment that its bank calls interest; 0 where it names no such part of it. */
export function interestIn({
  description,
  amount_cents: amount,
}: Pick<BankRow, 'description' | 'amount_cents'>): number {
  const cents = Number(NAMED.exec(description)?.[1]?.replace(/\D/g, '') ?? 0)
  return amount < 0 && cents < -amount ? cents : 0
}
