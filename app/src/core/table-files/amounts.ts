/** Reads money as other programs write it. */

interface AmountOptions {
  /** Whether a third decimal that means something is rounded, a half going up, and not refused. */
  rounds?: boolean
}

/** Whole cents, or null for a text that is no money. "CR", parentheses and a minus at the end take money away. */
export function parseAmount(text: string, { rounds = false }: AmountOptions = {}): number | null {
  const [, inside] = /^\((.*)\)$/s.exec(text.trim()) ?? []
  const marked = (inside ?? text).trim()
  const unmarked = marked.replace(/\b[CD]R$/i, '').trimEnd()
  const isNegative = inside !== undefined || /\bCR$/i.test(marked) || unmarked.endsWith('-')
  const number = unmarked.replace(/-$/, '').replace(/[$£€\s]/g, '')
  const cents = centsOf(number.replace(/^-?\+?/, ''), rounds)
  return cents && isNegative !== number.startsWith('-') ? -cents : cents
}

/** A comma with one or two last digits behind it is the decimal mark. Every other one stands between thousands. */
function centsOf(digits: string, rounds: boolean): number | null {
  const plain = /,\d{1,2}$/.test(digits) ? digits.replaceAll('.', '').replace(',', '.') : digits.replaceAll(',', '')
  const [, units = '', decimals = ''] = /^(\d*)\.?(\d*)$/.exec(plain) ?? []
  if (!units && !decimals) return null
  // The sums of a spreadsheet can end a hair beside a whole cent. A third decimal that means something is no money.
  const hair = Number(`0.${decimals.slice(2)}`)
  if (!rounds && Math.abs(hair - Math.round(hair)) > 1e-6) return null
  const cents = Number(units + decimals.slice(0, 2).padEnd(2, '0')) + Math.round(hair)
  return Number.isSafeInteger(cents) ? cents : null
}
