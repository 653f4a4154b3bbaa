/** Reads money as banks write it: with its currency, with the decimal mark of the country, and with marks for in and out. */
import { parseAmount } from '../table-files/amounts'
import { CURRENCIES, type Side, sideOf } from './statement-words'

export interface WrittenAmount {
  /** Below 0 where a sign says so. */
  cents: number
  sign: '+' | '-' | null
  /** What the letters behind it say, such as "CR". */
  side: Side | null
}

export type AmountReader = (cell: string) => WrittenAmount | null

/** Gives what reads the money of a file, where one cell tells how another is meant: beside 12,50 is 1.234 a thousand. */
export function amountReader(cells: string[]): AmountReader {
  const mark = decimalMarkOf(cells)
  return (cell) => {
    if (cell.length > LONGEST) return null
    const [, number = '', letters = ''] = /^(.*?)((?<!\p{L})(?:[CD]R|[CDHS]))?\.?$/iu.exec(cell.trim()) ?? []
    const plain = plainNumber(number)
    const cents = parseAmount(mark ? withPoint(plain, mark) : plain)
    if (cents === null) return null
    const sign = /[-(]/.test(plain) ? '-' : number.includes('+') ? '+' : null
    return { cents, sign, side: sideOf(letters) ?? null }
  }
}

/** Much longer than any amount with its currency. */
const LONGEST = 60

const CODES = new RegExp(CURRENCIES, 'gu')
const SYMBOLS = /\p{L}{0,3}\p{Sc}|(?<!\p{L})(kr|zł|kč|ft|rs|lei|tl|r)\.?(?!\p{L})|[円元]/giu

/** Without its currency, and without all that only makes it easier to read. */
const plainNumber = (written: string): string => (/^-?[\d.,]*$/.test(written) ? written : withoutCurrency(written))

const withoutCurrency = (written: string): string =>
  written
    .replace(CODES, '')
    .replace(SYMBOLS, '')
    .replace(/[−‒–—]/g, '-')
    .replace(/[\s='’`´]|\+$/g, '')

type DecimalMark = '.' | ','

/** Null when the cells don't tell it, or contradict each other. */
function decimalMarkOf(cells: string[]): DecimalMark | null {
  const marks = new Set(
    cells.flatMap((cell) => (cell.length <= LONGEST && /[.,]/.test(cell) && decimalMarkIn(plainNumber(cell))) || []),
  )
  const [mark = null] = marks
  if (marks.size > 0) return marks.size === 1 ? mark : null
  // With only "1.250" to go by, it is a thousand where others have no decimals, or where the currency has but two.
  const isInThousands =
    !cells.some((cell) => cell.includes(',')) && cells.some((cell) => isWhole(cell) || hasCents(cell))
  return isInThousands ? ',' : null
}

function decimalMarkIn(number: string): DecimalMark | undefined {
  const [, head = '', mark, tail = ''] = /^[-+(]?([\d.,]*)([.,])(\d*)\)?-?$/.exec(number) ?? []
  if (mark !== '.' && mark !== ',') return undefined
  const other = mark === '.' ? ',' : '.'
  if (head.includes(mark)) return other
  // Three digits may be those of thousands, but not behind four others, nor behind nothing.
  return tail.length !== 3 || head.includes(other) || /^0?$|^\d{4}/.test(head) ? mark : undefined
}

const isWhole = (cell: string): boolean => /^\D*[1-9]\d{0,2}\D*$/.test(cell) && !cell.includes('.')

const hasCents = (cell: string): boolean => /\p{Sc}|[A-Z]{3}/u.test(cell) && !/BHD|IQD|JOD|KWD|LYD|OMR|TND/.test(cell)

const withPoint = (number: string, mark: DecimalMark): string =>
  number.replaceAll(mark === '.' ? ',' : '.', '').replace(mark, '.')
