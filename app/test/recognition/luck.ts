/** Random choices for a business. */
import { chance } from '../chance'
import type { Span } from './business'

export type Luck = ReturnType<typeof luckOf>

/** The same text always gives the same choices. */
export function luckOf(text: string) {
  const { below, pick } = chance([...text].reduce((sum, letter) => Math.imul(sum, 31) + letter.charCodeAt(0), 7) >>> 0)
  return {
    below,
    pick,
    happens: (share = 0) => below(10_000) < share * 10_000,
    between: ([from, to]: Readonly<Span>) => from + below(to - from + 1),
    digits: (count: number) => Array.from({ length: count }, (_, at) => (at ? below(10) : 1 + below(9))).join(''),
    /** One of the keys, by their weights. */
    weighed: <Key extends string>(weights: Partial<Record<Key, number>>): Key =>
      pick((Object.entries(weights) as [Key, number][]).flatMap(([key, weight]) => Array<Key>(weight).fill(key))),
  }
}
