/**
 * Keeps what a person confirms true to what was shown. If somebody else has changed the record meanwhile, the engine
 * refuses, the dialog shows the present figures, and the person confirms these.
 */
import type { BridgeError } from '../api/bridge'
import { follow } from './live'

/**
 * `ask` loads the record anew. Its figures are drawn with `live`, and go along in `was`:
 *
 *     const run = confirming(await ask(), ask)
 *     …
 *     body: live(() => figures(run.shown)),
 *     submit: () => run.confirm(({ totals }) => api('payrun:post', { runId, was: totals })),
 */
export function confirming<Shown>(shown: Shown, ask: () => Promise<Shown>) {
  const record = {
    shown,
    async confirm<Result>(send: (shown: Shown) => Promise<Result>): Promise<Result> {
      try {
        return await send(record.shown)
      } catch (failure) {
        if ((failure as BridgeError).changed) {
          record.shown = await ask()
          follow()
        }
        throw failure
      }
    },
  }
  return record
}
