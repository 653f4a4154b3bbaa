/**
 * Runs the action of a button. Until it has finished, the same sheet or button ignores further clicks, so that a double
 * click does nothing twice. Errors are shown where the person is working.
 */
import { html, type Markup } from '../../core/html'
import { $, $$, whenDrawn } from './dom'
import { drawAnew } from './done'
import { withCommas } from './format'
import { goToNamed } from './keyboard'
import { toast } from './notice'
import type { Offer } from './rights'

/**
 * Makes an element run an action when it is clicked. It is written inside the element's tag. The operation that the
 * action leads to becomes an attribute.
 */
export const press = (action: ((pressed: HTMLElement) => unknown) & Partial<Offer>): Markup =>
  html`${action.comesTo !== undefined && html`data-comes-to="${action.comesTo}"`} ${whenDrawn((button) =>
    button.addEventListener('click', () => whileBusy(button, () => action(button))),
  )}`

/** Runs an action for an element that was clicked. While it runs, further clicks are ignored. */
export async function whileBusy(pressed: HTMLElement, action: () => unknown): Promise<void> {
  const sheet = pressed.closest<HTMLElement>('.sheet')
  const atWork = sheet ?? pressed
  if (atWork.ariaBusy === 'true') return
  atWork.ariaBusy = 'true'
  tell(sheet, '')
  try {
    await action()
  } catch (failure) {
    const { isUnanswered } = failure as Failure
    // A host that has not answered may not answer the refresh either, and the person has waited long enough.
    if (isUnanswered) showFailure(failure, sheet)
    const wasOpen = sheet?.isConnected
    await refreshAfter(failure, pressed)
    // A sheet closes when its record is no longer found. Its number would tell the person nothing.
    if (!isUnanswered && wasOpen && !sheet?.isConnected)
      showFailure('Somebody else has deleted this meanwhile, so nothing was done.')
    // A sheet that was drawn again has lost the words. A second notice would seem to be about what came after.
    else if (!isUnanswered || sheet?.checkVisibility()) showFailure(failure, sheet)
  } finally {
    atWork.ariaBusy = null
  }
}

/**
 * Refreshes what is on the screen after an error, since somebody else may have changed the record. Forms keep what was
 * typed. A button on the screen itself refreshes nothing, unless it is in a table's row: the screen's fields would be
 * emptied. If an answer was lost, everything is drawn again, so that the person can see whether their change was made.
 */
async function refreshAfter(failure: unknown, pressed: HTMLElement): Promise<void> {
  const { isUnanswered } = failure as Failure
  if (failure instanceof Unreadable || !(isUnanswered || pressed.closest('.sheet, tbody'))) return
  // If that fails too, the error that the person has to know of is still the first one.
  await drawAnew().catch(() => {})
}

/** The fields that a rejected promise may have. */
export interface Failure {
  message?: unknown
  /** Another computer did not answer. It may have made the change. */
  isUnanswered?: boolean
  /** The person has already seen the reason. */
  shownToUser?: boolean
}

/** Runs an action that was not started by a button, and shows its error in the same place. */
export async function attempt(place: Element | undefined, action: () => unknown): Promise<void> {
  try {
    await action()
  } catch (failure) {
    showFailure(failure, place?.closest<HTMLElement>('.sheet'))
  }
}

/** Shows an error, unless the person has seen it already: in its sheet while that is visible, otherwise as a notice. */
export function showFailure(reason: unknown, sheet?: HTMLElement | null): void {
  const failure: Failure = reason instanceof Object ? reason : { message: reason }
  if (failure.shownToUser) return
  const words = String(failure.message || 'Something went wrong.')
  const isInSight = sheet?.checkVisibility()
  // The focus moves first, since the field that loses it may clear or replace the message.
  if (failure instanceof Unreadable) failure.lead()
  else if (isInSight) goToNamed(words)
  if (isInSight) tell(sheet, words)
  else toast(words, true)
}

/** The text of a field is not valid. `lead` moves the focus to that field. */
export class Unreadable extends Error {
  constructor(
    message: string,
    readonly lead: () => void,
  ) {
    super(message)
  }
}

/** The height of three lines. Longer messages go above the buttons. */
const BESIDE_BUTTONS_PX = 50

/** Shows a message in the sheet around an element, in place of the last one. */
export function tell(place: Element | null | undefined, words: string): void {
  const sheet = place?.closest('.sheet')
  const refusal = sheet && $('.refusal', sheet)
  if (!refusal) return
  refusal.textContent = withCommas(words)
  refusal.classList.remove('above')
  const rowsOfButtons = new Set($$('.sheet-foot .btn', sheet).map(({ offsetTop }) => offsetTop))
  refusal.classList.toggle('above', refusal.offsetHeight > BESIDE_BUTTONS_PX || rowsOfButtons.size > 1)
}
