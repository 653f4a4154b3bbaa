/**
 * Limits how many calls a key may make in a minute, so that one program cannot take up the engine. The counts are kept
 * in memory, since writing them would load the disk too.
 */

const WINDOW_MS = 60_000
const KEYS_MAX = 500

interface Turn {
  isAllowed: boolean
  /** Whether this is the first refused call of the minute. Only that one is logged. */
  isFirstRefused: boolean
}

/** Counts each key's calls, refused ones included. A key's minute begins with its first call. */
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
