/** Shares what only a few can have at a time, such as threads, so that nobody who asks for much keeps others waiting. */
import { AsyncLocalStorage } from 'node:async_hooks'

const asking = new AsyncLocalStorage<string>()
const isOwn = (asker: string): boolean => asker === ''

/** Runs a call for somebody who does not sit at this computer. */
export const askingAs = <Result>(name: string, call: () => Result): Result => asking.run(name, call)

/**
 * Lets no more than so many works be done at a time. Those who ask take turns, however many works each of them has.
 * Whoever sits at this computer has every second turn, and one of several places is never taken by others.
 */
export function inPlaces(places: number) {
  const waiting = new Map<string, (() => void)[]>()
  let free = places
  let freeForOthers = Math.max(places - 1, 1)
  let wasOwn = false
  const take = (asker: string, count: number) => {
    free -= count
    if (!isOwn(asker)) freeForOthers -= count
  }
  const letNextBegin = () => {
    const able = [...waiting].filter(([asker]) => free > 0 && (isOwn(asker) || freeForOthers > 0))
    const next = able.find(([asker]) => isOwn(asker) !== wasOwn) ?? able[0]
    if (!next) return
    const [asker, [begin, ...others]] = next
    take(asker, 1)
    wasOwn = isOwn(asker)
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
      take(asker, -1)
      letNextBegin()
    }
  }
}
