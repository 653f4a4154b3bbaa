/**
 * The bakery's chart of accounts. The tests always use the program's usual account numbers; in this company the same
 * accounts may have different ones.
 */
import { DEFAULT_COA } from '../../src/core/ledger/seed-coa'

/** The bakery's number for each usual number. */
export type Chart = Record<string, string>

export const USUAL_NUMBERS: Chart = {}

const COSTS = DEFAULT_COA.filter(({ type }) => type === 'expense').map(({ code }) => code)

/**
 * A chart in which most of the usual numbers belong to other accounts, and some do not exist. The accounts for
 * undeposited funds and card settlements get the next free number.
 */
export const CLASHING_NUMBERS: Chart = {
  1000: '1010',
  1010: '1100',
  1100: '1101',
  1150: '1151',
  1300: '1150',
  1400: '13000',
  1500: '1510',
  1510: '1500',
  2100: '21000',
  2200: '2300',
  2300: '2200',
  2700: '27000',
  3000: '3900',
  3100: '3000',
  3900: '3100',
  4000: '4900',
  4100: '4000',
  4900: '4100',
  ...Object.fromEntries(COSTS.map((code, place) => [code, COSTS.at(-1 - place) ?? code])),
}

/** The bakery's number for a usual one. */
export const numberIn = (chart: Chart, usual: string): string => chart[usual] ?? usual

const usualIn = (chart: Chart): Chart => Object.fromEntries(Object.entries(chart).map(([usual, own]) => [own, usual]))

/** Replaces the account numbers in a payload or an answer. */
function inNumbersOf<Told>(chart: Chart, told: Told): Told {
  if (told === undefined) return told
  return JSON.parse(JSON.stringify(told), (key, value) => (/code$/i.test(key) ? (chart[value] ?? value) : value))
}

/** Wraps `ask`, so that callers can use the usual numbers with any chart. */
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
