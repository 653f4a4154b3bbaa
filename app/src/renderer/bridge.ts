/** How the window asks for operations. It fetches nothing itself: everything passes the bridge that its host gives it. */
import type { Answer, OperationName, Payload } from '../api'
import type { Bridge, BridgeError } from '../api/bridge'
import { $ } from './dom'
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
 * The calls of each form that have had no answer yet, with their marks. Whoever presses again sends the same call under the
 * same mark, and a host that has done it already only answers. What has changed is another call.
 */
const unanswered = new WeakMap<Element, Map<string, string>>()

/** The mark of a call while it waits, and the way to let go of it; nothing outside of forms. */
function marked(name: OperationName, payload: unknown) {
  const form = $('.sheet.form:not([hidden])')
  if (!form) return {}
  const marks = unanswered.get(form) ?? new Map<string, string>()
  const call = JSON.stringify([name, payload])
  const mark = marks.get(call) ?? crypto.getRandomValues(new Uint32Array(4)).join('-')
  unanswered.set(form, marks.set(call, mark))
  return { mark, letGo: () => marks.delete(call) }
}

/**
 * Asks for one operation. A refusal rejects with the engine's own sentence, which whoever pressed for it is shown. Of a
 * wish for a sign-in the sheet that opens says it all.
 */
export async function api<Name extends OperationName>(name: Name, ...[payload]: Asked<Name>): Promise<Answer<Name>> {
  const { mark, letGo } = marked(name, payload)
  try {
    const answer = await vx.call(name, payload, mark)
    letGo?.()
    return answer as Answer<Name>
  } catch (error) {
    const failure = error as BridgeError & Failure
    if (!failure.isUnanswered) letGo?.()
    if (failure.needsSignIn) {
      actions.askToSignIn()
      failure.shownToUser = true
    }
    throw failure
  }
}
