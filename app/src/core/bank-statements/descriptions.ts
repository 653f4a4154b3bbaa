/**
 * Tells a movement in the bank's words: what it was for, and who paid or was paid. Many tables have a column for each,
 * and fill now the one, now the other.
 */
import type { ColumnMapping } from './columns'
import { lettersIn, wordiest } from './description-column'
import { BANK_TEXT_MAX, bankText } from './limits'
import { sideOf } from './sides'
import { isCurrency, isKind, plainWords, textKind } from './words'

/** Stands between the texts of several columns. Banks don't write it, so they can be told apart again. */
const BETWEEN = ' · '

/** What each column has told of a movement, as its description has it. */
export const textsIn = (description: string): string[] => description.split(BETWEEN)

/** Besides the chosen column, these tell all: how the money went, the other party, and what it was for. */
const OTHERS_MAX = 3

interface Described {
  /** What the columns tell together, the chosen one first. */
  description: string
  /** What the chosen column tells alone, or another one where it is empty. */
  chosen: string
  isUndescribed: boolean
}

/** Makes the function that describes a row of a table. `sample` has some of its movements. */
export function describer(headings: string[], sample: string[][], mapping: ColumnMapping) {
  const { direction, reference, description, ...figures } = mapping
  const used = [description, ...Object.values(figures)]
  const others = [...headings.keys()].filter((place) => !used.includes(place))
  const isOther = (place: number) =>
    place !== reference && !isReference(headings[place] ?? '') && textKind(headings[place] ?? '') === 'other'
  const telling = tellingColumns(
    others.filter((place) => place !== direction && !isOther(place)),
    sample,
  )
  const common = commonTexts(description, telling, sample)
  const isHow = (text: string) => isKind(text) || sideOf(text) !== undefined
  // Among other words, "Deposit" tells what somebody has paid for.
  const tellsHow = (place: number) => {
    const texts = sample.map((cells) => bankText(cells[place] ?? '')).filter(Boolean)
    return texts.filter(isHow).length > texts.length / 4
  }
  const how = new Set(telling.filter(tellsHow))
  const isText = (text: string) => /\p{L}/u.test(text) && !isCurrency(text)
  return (cells: string[]): Described => {
    const textIn = (place: number | null) => bankText(cells[place ?? -1] ?? '')
    const own = textIn(description)
    const chosen = own || [...telling, ...others].map(textIn).find(isText) || ''
    const more = telling.flatMap((place) => (how.has(place) && isHow(textIn(place)) ? [] : textIn(place)))
    const told = [own, ...more].map((text) => ({ text, words: plainWords(text) }))
    const texts = withoutRepetition(told.filter(({ text, words }) => text && !common.has(words)))
    return { description: joined(texts) || chosen, chosen, isUndescribed: !own }
  }
}

/** Below this heading, people have written what they pay for. If it has the bank's own numbers, these are no words. */
const isReference = (heading: string): boolean => plainWords(heading) === 'reference'

/** The columns with words, the most telling first. */
function tellingColumns(places: number[], sample: string[][]): number[] {
  const worded = places.filter((place) => {
    const texts = sample.map((cells) => cells[place] ?? '').filter(Boolean)
    // Some payers write only the number of an invoice. The bank's own numbers never come with words.
    return texts.filter(hasWord).length > texts.length / 4
  })
  const found: number[] = []
  while (found.length < OTHERS_MAX) {
    const left = worded.filter((place) => !found.includes(place))
    const next = wordiest(left, sample)
    if (next === null) break
    found.push(next)
  }
  return found
}

const hasWord = (text: string): boolean =>
  text.split(/\s+/).some((part) => !/[\d_]/.test(part) && lettersIn(part) > 2 && !isCurrency(part))

/** The holder of an account stands in nearly all rows: now as who paid, and now as who was paid. */
const HOLDERS_SHARE = 0.8

/**
 * The texts that tell nothing, since all movements have them, as that of a status or the name of the account's holder.
 * What the chosen column tells of each of them stays: it may be what all have paid for.
 */
function commonTexts(chosen: number | null, telling: number[], sample: string[][]): Set<string> {
  const found = new Map<string, { count: number; places: Set<number> }>()
  for (const cells of sample) {
    const texts = [chosen ?? -1, ...telling].map((place) => ({ place, text: plainWords(cells[place] ?? '') }))
    for (const { place, text } of texts) {
      // Nobody pays themselves, but many banks write the same text twice.
      if (!text || texts.some((other) => other.text === text && other.place !== place)) continue
      const { count, places } = found.get(text) ?? { count: 0, places: new Set() }
      found.set(text, { count: count + 1, places: places.add(place) })
    }
  }
  const isCommon = ({ count, places }: { count: number; places: Set<number> }) =>
    places.size > 1 ? count > HOLDERS_SHARE * sample.length : count === sample.length && !places.has(chosen ?? -1)
  return new Set(sample.length > 1 ? [...found].flatMap(([text, where]) => (isCommon(where) ? text : [])) : [])
}

/** The texts that no other one contains. */
function withoutRepetition(told: { text: string; words: string }[]): string[] {
  const isAgain = (own: string, at: number) =>
    told.some(({ words }, place) => place !== at && (words !== own || place < at) && ` ${words} `.includes(` ${own} `))
  return told.flatMap(({ text, words }, at) => (isAgain(words, at) ? [] : text))
}

/** Joins the texts. If they are too long, the longest loses its end, so that a name behind it stays. */
function joined(texts: string[]): string {
  const excess = texts.join(BETWEEN).length - BANK_TEXT_MAX
  if (excess <= 0) return texts.join(BETWEEN)
  const longest = texts.reduce((one, other) => (other.length > one.length ? other : one))
  return bankText(texts.map((text) => (text === longest ? text.slice(0, -excess) : text)).join(BETWEEN))
}
