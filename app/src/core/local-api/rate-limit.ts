/** Keeps one program from taking all of the engine's time. Its counts live in memory: the disk is what they protect. */

const WINDOW_MS = 60_000
const KEYS_MAX = 500

export interface Turn {
  isAllowed: boolean
  /** Whether this is the first call of the minute that comes too many. */
  isFirstRefused: boolean
}

/** Counts the calls of each key, refused ones too, in minutes that begin with the key's first call. */
export function rateLimit(perMinute: number) {
  const counters = new Map<number, { count: number; from: number }>()
  return (keyId: number, now = Date.now()): Turn => {
    const known = counters.get(keyId)
    const counter = known && now - known.from <= WINDOW_MS ? known : { count: 0, from: now }
    counters.set(keyId, counter)
    counter.count++
    if (counters.size > KEYS_MAX) {
      for (const [id, { from }] of counters) if (now - from > 2 * WINDOW_MS) counters.delete(id)
    }
    return { isAllowed: counter.count <= perMinute, isFirstRefused: counter.count === perMinute + 1 }
  }
}
