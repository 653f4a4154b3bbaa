/**
 * Knows which entries one call has posted, so that they can be signed with the person who made the call. Calls can
 * overlap while one waits for a dialog or the network; each still sees its own entries only.
 */
import { AsyncLocalStorage } from 'node:async_hooks'

const posted = new AsyncLocalStorage<number[]>()

/** Runs work and gives its result together with the ids of the entries that it posted. */
export function collectPosted<Result>(work: () => Result): { result: Result; entryIds: number[] } {
  const entryIds: number[] = []
  return { result: posted.run(entryIds, work), entryIds }
}

export const notePosted = (entryId: number): void => void posted.getStore()?.push(entryId)
