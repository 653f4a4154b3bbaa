/** Amounts written out, as a bank reads them on a cheque. */
import { wholeFrom } from '../../input'

// biome-ignore format: the words stand in rows
const BELOW_TWENTY = [
  'zero', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten', 'eleven', 'twelve',
  'thirteen', 'fourteen', 'fifteen', 'sixteen', 'seventeen', 'eighteen', 'nineteen',
]
const TENS = ['', '', 'twenty', 'thirty', 'forty', 'fifty', 'sixty', 'seventy', 'eighty', 'ninety']
const SCALES = [
  [1e12, 'trillion'],
  [1e9, 'billion'],
  [1e6, 'million'],
  [1e3, 'thousand'],
] as const

const TOO_LARGE = 'That number is too large to write on a cheque'

/** "1234" as "one thousand two hundred thirty-four". */
export function numberToWords(number: number): string {
  if (number >= 1e15) throw new Error(TOO_LARGE)
  if (number === 0) return 'zero'
  const words: string[] = []
  let left = number
  for (const [scale, name] of SCALES) {
    if (left >= scale) words.push(wordsBelowThousand(Math.floor(left / scale)), name)
    left %= scale
  }
  if (left > 0) words.push(wordsBelowThousand(left))
  return words.join(' ')
}

function wordsBelowThousand(number: number): string {
  const rest = number % 100
  if (number >= 100) {
    const hundreds = `${BELOW_TWENTY[Math.floor(number / 100)]} hundred`
    return rest ? `${hundreds} ${wordsBelowThousand(rest)}` : hundreds
  }
  if (number < 20) return BELOW_TWENTY[number] ?? ''
  const tens = TENS[Math.floor(number / 10)] ?? ''
  return number % 10 ? `${tens}-${BELOW_TWENTY[number % 10]}` : tens
}

/** "One thousand two hundred thirty-four and 56/100". */
export function amountInWords(amountCents: number): string {
  if (Number(amountCents) > Number.MAX_SAFE_INTEGER) throw new Error(TOO_LARGE)
  const cents = wholeFrom(amountCents, 'An amount must be whole cents, and not negative', 0)
  const dollars = numberToWords(Math.floor(cents / 100))
  return `${dollars.charAt(0).toUpperCase()}${dollars.slice(1)} and ${String(cents % 100).padStart(2, '0')}/100`
}
