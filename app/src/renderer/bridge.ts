/** How the window asks for operations. It fetches nothing itself: everything passes the bridge that its host gives it. */
import type { Answer, OperationName, Payload } from '../api'
import type { Bridge, BridgeError } from '../api/bridge'
import type { Failure } from './press'
import { actions } from './screens'

declare global {
  var vx: Bridge
}

/** An operation that needs nothing can be asked for by its name alone; one that takes nothing has to be. */
export type Asked<Name extends OperationName> =
  unknown extends Payload<Name>
    ? []
    : Record<never, never> extends Payload<Name>
      ? [payload?: Payload<Name>]
      : [payload: Payload<Name>]

/**
 * Asks for one operation. A refusal rejects with the engine's own sentence, which whoever pressed for it is shown. Of a
 * wish for a sign-in the sheet that opens says it all.
 */
export async function api<Name extends OperationName>(name: Name, ...[payload]: Asked<Name>): Promise<Answer<Name>> {
  try {
    return (await vx.call(name, payload)) as Answer<Name>
  } catch (error) {
    const failure = error as BridgeError & Failure
    if (failure.needsSignIn) {
      actions.askToSignIn()
      failure.shownToUser = true
    }
    throw failure
  }
}
