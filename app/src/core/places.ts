/** Shares what only a few can have at a time, such as threads, so that nobody who asks for much keeps others waiting. */
import { AsyncLocalStorage } from 'node:async_hooks'

const asking = new AsyncLocalStorage<string>()

/** Runs a call for somebody who does not sit at this computer. */
export const askingAs = <Result>(name: string, call: () => Result): Result => asking.run(name, call)

/**
 * Lets no more than so many works be done at a time. Those who ask take turns, however many works each of them has.
 * Whoever sits at this computer has every second turn.
 */
export function inPlaces(free: number) {
  const waiting = new Map<string, (() => void)[]>()
  let wasOwn = false
  const letNextBegin = () => {
    const next = [...waiting].find(([asker]) => (asker === '') !== wasOwn) ?? [...waiting][0]
    if (free === 0 || !next) return
    free -= 1
    const [asker, [begin, ...others]] = next
    wasOwn = asker === ''
    waiting.delete(asker)
    if (others.length) waiting.set(asker, others)
    begin?.()
  }
  return async <Result>(work: () => Promise<Result>): Promise<Result> => {
    const asker = asking.getStore() ?? ''
    await new Promise<void>((begin) => {
      waiting.set(asker, [...(waiting.get(asker) ?? []), begin])
      letNextBegin()
    })
    try {
      return await work()
    } finally {
      free += 1
      letNextBegin()
    }
  }
}
