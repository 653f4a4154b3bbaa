/**
 * Puts the sign-ins of other computers in a line. Each takes much time and memory, so they are checked one after
 * another: one of each computer in turn, and first those of computers from which somebody has signed in before. So
 * nobody who tries out passwords keeps the others from working.
 */
import { setTimeout as wait } from 'node:timers/promises'

/** Strange computers that may wait at once: more than an office network has. */
const STRANGERS_MAX = 300
const SIGN_INS_OF_ONE_MAX = 3
const PAUSE_AFTER_REFUSAL_MS = 1000

const TOO_MANY = { ok: false as const, error: 'Too many sign-ins at once. Try again in a moment.' }

export function signInLine() {
  const check = oneAfterAnother()
  /** The computers from which somebody has signed in. */
  const known = new Set<string>()
  /** The sign-ins of each computer, of which one at a time is up for its check. */
  const lines = new Map<string, { length: number; last: Promise<unknown> }>()

  return async <Reply extends { ok: boolean }>(computer: string, signIn: () => Promise<Reply>) => {
    const line = lines.get(computer) ?? { length: 0, last: Promise.resolve() }
    const isFull = !known.has(computer) && lines.size >= STRANGERS_MAX && line.length === 0
    if (isFull || line.length === SIGN_INS_OF_ONE_MAX) return TOO_MANY
    lines.set(computer, line)
    line.length++
    const turn = line.last.then(async () => {
      const reply = await check(signIn, () => known.has(computer))
      if (reply.ok) known.add(computer)
      // Otherwise somebody could try out thousands of passwords.
      else await wait(PAUSE_AFTER_REFUSAL_MS)
      return reply
    })
    line.last = turn.catch(() => {})
    try {
      return await turn
    } finally {
      line.length--
      if (line.length === 0) lines.delete(computer)
    }
  }
}

/** Runs one work at a time, and of those that wait the first that comes first. */
function oneAfterAnother() {
  const waiting: { begin: () => void; comesFirst: () => boolean }[] = []
  let isBusy = false
  return async <Result>(work: () => Promise<Result>, comesFirst: () => boolean): Promise<Result> => {
    if (isBusy) await new Promise<void>((begin) => waiting.push({ begin, comesFirst }))
    isBusy = true
    try {
      return await work()
    } finally {
      const at = waiting.findIndex((other) => other.comesFirst())
      const [next] = waiting.splice(Math.max(at, 0), 1)
      if (next) next.begin()
      else isBusy = false
    }
  }
}
