/** Loads long lists from the engine in parts. */

const FIRST_PART = 100
/** The largest part, which still loads in a moment. */
const PART_MAX = 5000

/** A part is as large as all before it. A short list is loaded at once, since its columns are measured by its rows. */
const sizeAfter = (count: number): number => Math.max(FIRST_PART, Math.min(count, PART_MAX))

/**
 * A list that loads more rows at its end. When the screen is drawn again, the first part has as many rows as were
 * loaded before, so that the person stays at the same place.
 */
export function inParts<Row>(fetch: (part: { limit: number; offset: number }) => Promise<Row[]>) {
  let shown = FIRST_PART
  return {
    first: () => fetch({ limit: shown, offset: 0 }),
    more: async (offset: number) => {
      const following = await fetch({ limit: sizeAfter(offset), offset })
      shown = sizeAfter(offset + following.length)
      return following
    },
  }
}

type Part<Row> = (part: { start: string; limit: number; offset: number }) => Promise<Row[]>

/**
 * A list that starts at a day and loads more rows in both directions. `before` gives the rows of earlier days, the
 * latest first. Until another day is opened, redrawing loads as many rows as before.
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
      const earlier = await before({ start, limit: Math.min(back, PART_MAX), offset: back })
      back += earlier.length
      return earlier.reverse()
    },
    async more() {
      const later = await from({ start, limit: Math.min(on, PART_MAX), offset: on })
      on += later.length
      return later
    },
  }
}
