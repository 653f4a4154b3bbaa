/** What there is for the person who is signed in: nobody is led to what their role would only be refused. */
import type { Answer, OperationName } from '../api'
import { goesOnInCopy } from '../core/access/in-a-copy'
import { needsThisComputer } from '../core/access/own-computer'
import { capabilitiesOf, may } from '../core/access/permissions'
import { type Asked, api } from './bridge'
import { SCREENS, type ScreenKey, TITLES } from './screens'
import { booksComputer, state } from './state'

/** Whether the person may read what a screen shows. Whoever keeps books alone may read all. */
export function isOffered(key: ScreenKey): boolean {
  const held = state.me && capabilitiesOf(state.me.role)
  return SCREENS.some((screen) => screen.key === key && (!held || held.has(`${screen.area}.read`)))
}

/** Asks for nothing in the books: it is about the computer that the person sits at, or about who that is. */
const FOR_ANYBODY = /^(host|app):|^users:(signIn|signOut|whoAmI|needed)$/

/** Why an operation is not there for the person; undefined when it is. */
export function whyNot(name: OperationName): string | undefined {
  if (FOR_ANYBODY.test(name)) return undefined
  if (state.host && needsThisComputer(name)) return `That can only be done on ${booksComputer()}.`
  if (state.company?.dividingDate && !goesOnInCopy(name)) {
    return "That is done in the owner's own books: this is an accountant's copy."
  }
  const isAllowed = !state.me || may({ role: state.me.role, disabled: false }, name).ok
  return isAllowed ? undefined : 'Your role in these books does not do that.'
}

export const mayAsk = (name: OperationName): boolean => whyNot(name) === undefined

/** What a press does, by the operation or the screen that it comes to; null for what stays where the person is. */
export interface Offer {
  (pressed: HTMLElement): unknown
  comesTo: OperationName | ScreenKey | null
}

/** A dialog names the operation that it comes to: `paymentForm.comesTo = 'invoices:payment' as const`. */
export interface Dialog<Given extends unknown[] = []> {
  (...given: Given): unknown
  comesTo: OperationName
}

export const offer = (comesTo: Offer['comesTo'], action: (pressed: HTMLElement) => unknown): Offer =>
  Object.assign((pressed: HTMLElement) => action(pressed), { comesTo })

/** Offers a dialog, with what it is about: that is settled when the control is drawn. What is still typed then needs a `deed`. */
export const opens = <Given extends unknown[]>(dialog: Dialog<Given>, ...given: Given): Offer =>
  offer(dialog.comesTo, () => dialog(...given))

/** Offers what only changes the window, or shows again what is in sight anyway. */
export const here = (action: (pressed: HTMLElement) => unknown): Offer => offer(null, action)

/** Whether there is something for the person behind a control. */
export function mayPress({ comesTo }: Pick<Offer, 'comesTo'>): boolean {
  if (!comesTo) return true
  return comesTo in TITLES ? isOffered(comesTo as ScreenKey) : mayAsk(comesTo as OperationName)
}

/** For a dialog that sets something up, which others open on their way. Whoever may not come to it is told why. */
export function refuseUnlessOffered({ comesTo }: Pick<Dialog, 'comesTo'>): void {
  const why = whyNot(comesTo)
  if (why) throw new Error(`This has to be set up first. ${why}`)
}

/** Asks for something that a screen can do without; undefined when the person may not see it. */
export const apiIfMay = async <Name extends OperationName>(
  name: Name,
  ...payload: Asked<Name>
): Promise<Answer<Name> | undefined> => (mayAsk(name) ? api(name, ...payload) : undefined)
