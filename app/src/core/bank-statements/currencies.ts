/** Tells the currencies of a statement apart. A payment service may list the movements of several in one file. */
import { isCurrency, moneyKind } from './words'

/** The column with the currency of the amounts in another one; null when there is none. */
export function currencyBeside(place: number, headings: Map<number, string>, rows: string[][]): number | null {
  const kindOf = (column: number) => moneyKind(headings.get(column) ?? '')
  const holdsCodes = (column: number) => {
    const filled = rows.map((cells) => cells[column]?.trim()).filter(Boolean)
    return filled.length > rows.length / 2 && filled.every(isCurrency)
  }
  // "Amount, Fee, Currency", and "Currency, Gross, Fee, Net".
  const after = kindOf(place + 1) === 'fee' ? place + 2 : place + 1
  const before = kindOf(place - 1) === 'fee' ? place - 3 : place - 1
  if (!holdsCodes(after)) return holdsCodes(before) ? before : null
  // With "Currency, Amount, Currency, Amount", the next one belongs to the next amount.
  return holdsCodes(before) && kindOf(after + 1) === 'amount' ? before : after
}

/** Whether a column names several currencies. */
export const isMixed = (column: number, rows: string[][]): boolean =>
  new Set(rows.map((cells) => cells[column]?.trim().toUpperCase()).filter(Boolean)).size > 1

/** For each row that is not in the currency of the account, in words why it cannot come in. */
export function inOtherCurrencies(
  rows: string[][],
  column: number | null,
  amounts: (number | string)[],
): (string | undefined)[] {
  if (column === null) return []
  const codes = rows.map((cells) => cells[column]?.trim().toUpperCase() ?? '')
  const own = accountCurrency(codes, amounts)
  return codes.map((code) => (code && code !== own ? `it is in ${code}, and the account in ${own}` : undefined))
}

/**
 * The currency with the most movements. Those that cancel out don't count: what is spent abroad is also listed as
 * changed into the other currency.
 */
function accountCurrency(codes: string[], amounts: (number | string)[]): string | undefined {
  const open = new Map<string, number>()
  for (const [at, code] of codes.entries()) {
    const cents = amounts[at]
    if (!code || typeof cents !== 'number') continue
    const key = `${code} ${Math.abs(cents)}`
    open.set(key, (open.get(key) ?? 0) + Math.sign(cents))
  }
  const counts = new Map<string, number>()
  for (const [key, count] of open) {
    const code = key.slice(0, 3)
    counts.set(code, (counts.get(code) ?? 0) + Math.abs(count))
  }
  return [...counts].sort(([, count], [, other]) => other - count)[0]?.[0]
}
