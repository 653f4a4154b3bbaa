/** How the window asks for operations. It fetches nothing itself: everything passes the bridge that its host gives it. */
import type { Answer, OperationName, Payload } from '../api'
import type { MenuCommand } from '../core/menu-commands'
import { toast } from './notice'
import { actions } from './screens'

export interface Bridge {
  call(name: string, payload?: unknown): Promise<unknown>
  onMenu(command: MenuCommand, handler: () => void): void
}

declare global {
  var vx: Bridge
}

/** An operation that needs nothing can be asked for by its name alone. */
type Asked<Name extends OperationName> =
  Record<never, never> extends Payload<Name> ? [payload?: Payload<Name>] : [payload: Payload<Name>]

/** Asks for one operation. A refusal rejects with the engine's own sentence; nothing is shown yet. */
export async function api<Name extends OperationName>(name: Name, ...[payload]: Asked<Name>): Promise<Answer<Name>> {
  try {
    return (await vx.call(name, payload)) as Answer<Name>
  } catch (failure) {
    if ((failure as { needsSignIn?: boolean }).needsSignIn) actions.askToSignIn?.()
    throw failure
  }
}

/** The same, but a failure is shown first and thrown on, marked as shown, so that the caller simply stops. */
export async function run<Name extends OperationName>(name: Name, ...asked: Asked<Name>): Promise<Answer<Name>> {
  try {
    return await api(name, ...asked)
  } catch (failure) {
    toast((failure as Error).message, true)
    throw Object.assign(failure as Error, { shownToUser: true })
  }
}
