/** Long lists that come from the engine a part at a time. */

const FIRST_PART = 100
/** What is fetched in a moment. */
const LARGEST_PART = 5000

/**
 * A list that is asked for in parts. Its first part holds as many rows as the person has scrolled through: a screen that
 * is drawn again leaves them where they were.
 */
export function inParts<Row>(fetch: (part: { limit: number; offset: number }) => Promise<Row[]>) {
  let shown = FIRST_PART
  return {
    first: () => fetch({ limit: shown, offset: 0 }),
    more: async (offset: number) => {
      const following = await fetch({ limit: Math.min(offset, LARGEST_PART), offset })
      shown = Math.min(offset + following.length, LARGEST_PART)
      return following
    },
  }
}
