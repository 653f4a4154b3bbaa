/** Reads money as banks write it: with its currency, the decimal mark of the country, and marks for in and out. */
import { parseAmount } from '../table-files/amounts'
import { SHORT_MAX } from './limits'
import { type Side, sideOf } from './sides'
import { CURRENCIES } from './words'

export interface WrittenAmount {
  /** Below 0 where a sign says so. */
  cents: number
  sign: '+' | '-' | null
  /** What the letters behind it say, such as "CR". */
  side: Side | null
}

type AmountReader = (cell: string) => WrittenAmount | null

/**
 * Makes a reader for the amounts of a file. All its cells together tell the decimal mark: next to 12,50, the cell 1.234
 * is more than a thousand. If they leave it open, `isDotted` says whether that is so.
 */
export function amountReader(cells: string[], isDotted = false): AmountReader {
  const mark = decimalMarkOf(cells, isDotted)
  return (cell) => {
    if (cell.length > SHORT_MAX) return null
    const { number, letters } = apart(cell)
    const plain = plainNumber(number)
    const cents = parseAmount(mark ? withPoint(plain, mark) : plain)
    if (cents === null) return null
    const sign = /[-(]/.test(plain) ? '-' : number.includes('+') ? '+' : null
    return { cents, sign, side: sideOf(letters) ?? null }
  }
}

/** Reads an amount that stands alone, with nothing to tell its decimal mark by. */
export const readAmount = amountReader([])

/** The number in a cell, and the letters behind it that say which way the money went: "4.20 CR" or "4.20(Dr)". */
function apart(cell: string): { number: string; letters: string } {
  const written = cell.trim()
  const [, number = written, enclosed, letters = enclosed ?? ''] = MARKED.exec(written) ?? []
  return { number: number.replace(/\.$/, ''), letters }
}

const MARKED = /^(.*?)(?<!\p{L})(?:\(([CD]R)\)|([CD]R|[CDHS]|debit|credit))\.?$/iu

const CODES = new RegExp(CURRENCIES, 'gu')
const SYMBOLS = /\p{L}{0,3}\p{Sc}|(?<!\p{L})(kr|zł|kč|ft|rs|lei|tl|r)\.?(?!\p{L})|[円元]/giu

/** A number without its currency, spaces and apostrophes. */
const plainNumber = (written: string): string => (/^-?[\d.,]*$/.test(written) ? written : withoutCurrency(written))

const withoutCurrency = (written: string): string =>
  written
    .replace(CODES, '')
    .replace(SYMBOLS, '')
    .replace(/[−‒–—]/g, '-')
    .replace(/[\s='’`´]|\+$/g, '')

type DecimalMark = '.' | ','

/** The decimal mark that the cells use; null when they don't tell it, or contradict each other. */
function decimalMarkOf(cells: string[], isDotted: boolean): DecimalMark | null {
  const marks = new Set(
    cells.flatMap(
      (cell) => (cell.length <= SHORT_MAX && /[.,]/.test(cell) && decimalMarkIn(plainNumber(apart(cell).number))) || [],
    ),
  )
  const [mark = null] = marks
  if (marks.size > 0) return marks.size === 1 ? mark : null
  // The cells have nothing clearer than "1.250". That is over a thousand if other amounts have no decimals, or if the
  // currency has only two.
  const isInThousands =
    !cells.some((cell) => cell.includes(',')) && (isDotted || cells.some((cell) => isWhole(cell) || hasCents(cell)))
  return isInThousands ? ',' : null
}

function decimalMarkIn(number: string): DecimalMark | undefined {
  const [, head = '', mark, tail = ''] = /^[-+(]?([\d.,]*)([.,])(\d*)\)?-?$/.exec(number) ?? []
  if (mark !== '.' && mark !== ',') return undefined
  const other = mark === '.' ? ',' : '.'
  if (head.includes(mark)) return other
  // Three digits behind the mark may be thousands, but not if four digits, a single 0 or nothing stand before it.
  return tail.length !== 3 || head.includes(other) || /^0?$|^\d{4}/.test(head) ? mark : undefined
}

const isWhole = (cell: string): boolean => /^\D*[1-9]\d{0,2}\D*$/.test(cell) && !cell.includes('.')

const hasCents = (cell: string): boolean => /\p{Sc}|[A-Z]{3}/u.test(cell) && !/BHD|IQD|JOD|KWD|LYD|OMR|TND/.test(cell)

const withPoint = (number: string, mark: DecimalMark): string =>
  number.replaceAll(mark === '.' ? ',' : '.', '').replace(mark, '.')
