/** Tells from the words in a statement's rows which way money went. */
import { hasText } from '../table-files/delimited-text'
import { IN, moneyKind, OUT, plainWords, says, TEXT_MAX } from './words'

/** Which way money went, from the account's side. */
export type Side = 'in' | 'out'

const SIDES: Record<Side, string[]> = {
  out: [
    '-|d|s|t|dr|db|dbit|debit|debits|withdrawal|out|outgoing|money out|paid out|sent|outflow|expense|to',
    'soll|belastung|lastschrift|ausgang|debet|af|uit|addebito|dare|uscita',
    'cargo|debe|adeudo|debito|retiro|egreso|gasto|saida|deebet|debets|debetas|uttag|ut|ud|otto',
    'obciazenie|wydatek|wyplata|wn|vydaj|odchozi|terheles|kimeno|kiadas|borc|出金|引出|支払|支出|출금',
    'χ|χρεωση|дебет|расход|списание|借|חובה',
  ],
  in: [
    '+|c|k|h|j|cr|crdt|credit|credits|deposit|in|incoming|money in|paid in|received|inflow|income|from',
    'haben|gutschrift|eingang|kredit|bij|accredito|avere|entrata',
    'abono|haber|credito|ingreso|deposito|entrada|kreedit|kredits|kreditas|insattning|inn|ind|pano',
    'uznanie|wplyw|wplata|ma|prijem|prichozi|jovairas|bejovo|bevetel|alacak|入金|預入|收入|입금',
    'π|πιστωση|кредит|приход|поступление|贷|貸|זכות',
  ],
}

const SIDE_OF = new Map(
  (['out', 'in'] as const).flatMap((side) =>
    SIDES[side].flatMap((words) => words.split('|')).map((word): [string, Side] => [word, side]),
  ),
)

/** The direction in a cell that holds nothing else, such as "D", "Credit" or "Af"; undefined for any other cell. */
export const sideOf = (cell: string): Side | undefined => SIDE_OF.get(plainWords(cell) || cell.replace(/['"\s]/g, ''))

const GIVEN_BACK = /revers|return|refund|waive|correct|cancel|storno|adjust|\br[uü]ck|rembours|reembols|rimbors|devol/i

export const isGivenBack = (cell: string): boolean => cell.length <= TEXT_MAX && GIVEN_BACK.test(cell)

/** Whether a cell tells of a payment that came in and was taken back, such as a cheque that bounced. */
export const isBounced = (cell: string): boolean =>
  cell.length <= TEXT_MAX && /\b(returned|unpaid|bounced)\b/i.test(cell)

/** Whether a cell tells of a fee that the bank has given back. */
export const isFeeBack = (cell: string): boolean => isGivenBack(cell) && moneyKind(cell) === 'fee'

/**
 * Words of which the direction is no part: the kind of a card, money that was given back, and what is called the same
 * by both sides, such as a credit transfer, or a charge to a customer's card.
 */
const OTHER_SIDES = [
  /(credit|debit) (card|transfer)(?! (purchase|withdrawal|deposit))|kreditkarte|debitkarte|charge|einzug|collect|incasso/,
  GIVEN_BACK,
]
const SPENT = [/purchase|\bsent\b|\bcheck\b|bill pay|kartenzahlung|\bachat|\bcompra\b/]

/** The direction that the words of a cell tell, such as "ACH Credit"; undefined when they leave it open. */
export function sideIn(cell: string): Side | undefined {
  const whole = sideOf(cell)
  if (whole || cell.length > TEXT_MAX) return whole
  const words = plainWords(cell)
  if (says(words, OTHER_SIDES)) return undefined
  const plain = words.replace(/\b(credit|debit) card\b/g, '')
  const [isOut, isIn] = [says(plain, [...OUT, ...SPENT]), says(plain, IN)]
  if (isOut === isIn) return undefined
  return isOut ? 'out' : 'in'
}

/** What the issuer of a card writes when its bill was paid. A shop may be called "Merci" or "Thankful". */
const PAID_OFF = [
  /\b(payment|pymt|pmt) (received|thank you|thank$)|thank you for your payment/,
  /zahlung (erhalten|eingegangen)|zahlung (\p{L}+ )*(besten|vielen|herzlichen) dank|geincasseerd/u,
  /(paiement|prelevement|reglement) (\p{L}+ )*merci$|merci (de|pour) votre (paiement|reglement)/u,
  /pago recibido|\bsu pago (\p{L}+ )*gracias$|gracias por su pago|pagamento recebido|addebito in c c salvo buon fine/u,
  /betal(n)?ing (\p{L}+ )*(tack|takk?|mottatt)$/u,
]

export const isPaidOff = (cell: string): boolean =>
  cell.length <= TEXT_MAX && /\p{L}{4}/u.test(cell) && says(plainWords(cell), PAID_OFF)

/** The direction that each cell tells. */
export function sidesIn(cells: string[]): (Side | undefined)[] {
  const sides = cells.map(sideIn)
  return cells.every((cell, at) => sides[at] || !hasText(cell)) ? bothSides(sides) : sides
}

/** If only one direction is ever marked, the other amounts went the other way. */
export function bothSides(sides: (Side | undefined)[]): (Side | undefined)[] {
  const marks = new Set(sides.filter((side) => side !== undefined))
  const [mark] = marks
  const unmarked = marks.size === 1 ? (mark === 'in' ? 'out' : 'in') : undefined
  return sides.map((side) => side ?? unmarked)
}

interface Moved {
  /** The direction as read without the words. */
  read: Side
  text: string
}

/**
 * Whether the texts of a column contradict the direction of the amounts beside them. A card may write a purchase as
 * 4.20 and a payment as -300.00, and the ledger of another program has money in under "Debit". An amount that could not
 * be read is no number. `namesKinds` tells whether the column names the kinds of movements, rather than shops and
 * people.
 */
export function areTurned(
  amounts: (number | string | null | undefined)[],
  texts: string[],
  namesKinds: boolean,
): boolean {
  const moved = amounts.flatMap((cents, at): Moved[] =>
    typeof cents === 'number' && cents ? [{ read: cents < 0 ? 'out' : 'in', text: texts[at] ?? '' }] : [],
  )
  const isRead = (side: Side) => moved.some(({ read }) => read === side)
  return isRead('in') && isRead('out') && (isPaidOffByMinus(moved) || (namesKinds && isNamedOtherwise(moved)))
}

/** Whether payments to a card have a minus, and most of what it paid for has none. */
function isPaidOffByMinus(moved: Moved[]): boolean {
  const [payments, others] = [true, false].map((isPayment) => moved.filter(({ text }) => isPaidOff(text) === isPayment))
  const isMostly = (rows: Moved[] = [], side: Side) => rows.filter(({ read }) => read === side).length > rows.length / 2
  return isMostly(payments, 'out') && isMostly(others, 'in')
}

/**
 * Whether the kinds of movements say the opposite, such as "Purchase" on amounts above 0 and "Payment" on those below.
 * They have to do so on both sides: in a shop's list of sales, "Purchase" is money in, and fees are below 0.
 */
const isNamedOtherwise = (moved: Moved[]): boolean =>
  (['in', 'out'] as const).every((side) => {
    const texts = moved.filter(({ read }) => read === side).map(({ text }) => text)
    const told = texts.flatMap((text) => kindTells(text) ?? [])
    return told.length >= texts.length / 2 && told.filter((each) => each !== side).length >= 0.8 * told.length
  })

/** The direction that a kind of movement tells. A payment is money in for a card. A single letter may mean anything. */
const kindTells = (text: string): Side | undefined =>
  /\p{L}{2}/u.test(text) ? (sideIn(text) ?? (/\bpayment\b/i.test(text) ? 'in' : undefined)) : undefined
