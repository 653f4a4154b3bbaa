/**
 * Counts what the calls of joined computers hold in this computer's memory, all together: what was sent, and the
 * answers until they have arrived. A call that would go beyond the limit is hung up on, and its caller asks again.
 */
import type { ServerResponse } from 'node:http'

export class Full extends Error {}

/** Adds bytes to what a call holds, or throws `Full`. */
export type Hold = (bytes: number) => void

export function memoryLimit(mostBytes: number) {
  let total = 0
  /** Runs the work of one call. What it holds is free again once the work is done and the connection has ended. */
  return async (response: ServerResponse, work: (hold: Hold) => Promise<void>): Promise<void> => {
    let own = 0
    const letGo = () => {
      total -= own
      own = 0
    }
    try {
      await work((bytes) => {
        if (total + bytes > mostBytes) throw new Full()
        own += bytes
        total += bytes
      })
    } finally {
      if (response.destroyed) letGo()
      else response.once('close', letGo)
    }
  }
}
