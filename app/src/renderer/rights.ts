/** What there is for the person who is signed in: nobody is led to what their role would only be refused. */
import type { Answer, OperationName } from '../api'
import { capabilitiesOf, may } from '../core/access/permissions'
import { type Asked, api } from './bridge'
import { type Actions, actions, SCREENS, type ScreenKey } from './screens'
import { state } from './state'

/** Whether the person may read what a screen shows. Whoever keeps books alone may read all. */
export function isOffered(key: ScreenKey): boolean {
  const held = state.me && capabilitiesOf(state.me.role)
  return SCREENS.some((screen) => screen.key === key && (!held || held.has(`${screen.area}.read`)))
}

export const mayAsk = (name: OperationName): boolean =>
  !state.me || may({ role: state.me.role, disabled: false }, name).ok

/** The operation that a dialog comes to, for those that change the books and are opened from anywhere. */
const COMES_TO: Partial<Record<keyof Actions, OperationName>> = {
  billForm: 'bills:create',
  entryForm: 'entries:post',
  estimateForm: 'estimates:create',
  iifImportForm: 'iif:apply',
  invoiceForm: 'invoices:create',
  newCustomer: 'customers:create',
  newVendor: 'vendors:create',
  runBackup: 'company:backup',
}

/** A dialog or command; undefined when it is none for the person. */
export function offered<Name extends keyof Actions>(name: Name): Actions[Name] | undefined {
  const operation = COMES_TO[name]
  return operation && !mayAsk(operation) ? undefined : actions[name]
}

/** Asks for something that a screen can do without; undefined when the person may not see it. */
export const apiIfMay = async <Name extends OperationName>(
  name: Name,
  ...payload: Asked<Name>
): Promise<Answer<Name> | undefined> => (mayAsk(name) ? api(name, ...payload) : undefined)
