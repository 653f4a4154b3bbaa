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

type Part<Row> = (part: { start: string; limit: number; offset: number }) => Promise<Row[]>

/**
 * A list that opens in its midst, at a day, and is asked for in parts both ways: `before` gives the rows of earlier days,
 * the latest first. As long as its start stays, it holds as many rows as the person has scrolled through.
 */
export function fromDay<Row>({ before, from }: { before: Part<Row>; from: Part<Row> }) {
  let [start, back, on] = ['', FIRST_PART, FIRST_PART]
  return {
    async open(day: string | null) {
      if (day) [start, back, on] = [day, FIRST_PART, FIRST_PART]
      const [earlier, later] = await Promise.all([
        before({ start, limit: back, offset: 0 }),
        from({ start, limit: on, offset: 0 }),
      ])
      return { rows: [...earlier.reverse(), ...later], opensAt: earlier.length }
    },
    async before() {
      const earlier = await before({ start, limit: Math.min(back, LARGEST_PART), offset: back })
      back += earlier.length
      return earlier.reverse()
    },
    async more() {
      const later = await from({ start, limit: Math.min(on, LARGEST_PART), offset: on })
      on += later.length
      return later
    },
  }
}
