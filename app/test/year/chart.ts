/**
 * The chart of accounts that the bakery comes over with. Its people know their accounts by the numbers that the program
 * starts with; in the old books those numbers may have been of other accounts.
 */
import { DEFAULT_COA } from '../../src/core/ledger/seed-coa'

/** The bakery's own numbers, each behind the usual one of the same account. */
export type Chart = Record<string, string>

export const USUAL_NUMBERS: Chart = {}

const COSTS = DEFAULT_COA.filter(({ type }) => type === 'expense').map(({ code }) => code)

/**
 * Most usual numbers are of other accounts, and some are missing. What is held until it is banked, or until a processor pays it out, gets
 * the next number that is free.
 */
export const CLASHING_NUMBERS: Chart = {
  ...{
    1000: '1010',
    1010: '1100',
    1100: '1101',
    1150: '1151',
    1300: '1150',
    1400: '13000',
    1500: '1510',
    1510: '1500',
  },
  ...{ 2100: '21000', 2200: '2300', 2300: '2200', 2700: '27000', 3000: '3900', 3100: '3000', 3900: '3100' },
  ...{ 4000: '4900', 4100: '4000', 4900: '4100' },
  ...Object.fromEntries(COSTS.map((code, place) => [code, COSTS.at(-1 - place) ?? code])),
}

/** The number of an account that the program would start with under another. */
export const numberIn = (chart: Chart, usual: string): string => chart[usual] ?? usual

const usualIn = (chart: Chart): Chart => Object.fromEntries(Object.entries(chart).map(([usual, own]) => [own, usual]))

/** Says the numbers of accounts in a payload or an answer as the other side knows them. */
function inNumbersOf<Told>(chart: Chart, told: Told): Told {
  if (told === undefined) return told
  return JSON.parse(JSON.stringify(told), (key, value) => (/code$/i.test(key) ? (chart[value] ?? value) : value))
}

/** Asks in the usual numbers, whatever the chart has. */
export const askingIn = <Asked extends (name: never, payload?: never) => Promise<unknown>>(
  chart: Chart,
  ask: Asked,
): Asked => {
  if (chart === USUAL_NUMBERS) return ask
  const usual = usualIn(chart)
  const translated = async (name: never, payload?: never) =>
    inNumbersOf(usual, await ask(name, inNumbersOf(chart, payload)))
  return translated as Asked
}
