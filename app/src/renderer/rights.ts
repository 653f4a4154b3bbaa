/** What there is for the person who is signed in: nobody is led to what their role would only be refused. */
import type { Answer, OperationName } from '../api'
import { may } from '../core/access/permissions'
import { type Asked, api } from './bridge'
import { state } from './state'

/** Asks for something that a screen can do without; undefined when the person may not see it. */
export const apiIfMay = async <Name extends OperationName>(
  name: Name,
  ...payload: Asked<Name>
): Promise<Answer<Name> | undefined> =>
  state.me && !may({ role: state.me.role, disabled: false }, name).ok ? undefined : api(name, ...payload)
