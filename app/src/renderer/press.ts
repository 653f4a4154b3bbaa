/**
 * What a press does. While it is at work the same sheet or button takes no further press, so a double click never posts
 * twice. What it cannot do is said where the person is.
 */
import type { Markup } from '../core/html'
import { redrawSheets } from './dialog'
import { $, $$, whenDrawn } from './dom'
import { goToNamed } from './keyboard'
import { toast } from './notice'

/** Stands in a button's tag. */
export const press = (action: (button: HTMLElement) => unknown): Markup =>
  whenDrawn((button) => button.addEventListener('click', () => whileBusy(button, () => action(button))))

export async function whileBusy(pressed: HTMLElement, action: () => unknown): Promise<void> {
  const sheet = pressed.closest<HTMLElement>('.sheet')
  const atWork = sheet ?? pressed
  if (atWork.ariaBusy === 'true') return
  atWork.ariaBusy = 'true'
  tell(sheet, '')
  try {
    await action()
  } catch (failure) {
    // Somebody at another computer may have changed the record meanwhile: the refusal stands beside what is true now.
    if (sheet && !(failure instanceof Unreadable)) await redrawSheets(sheet).catch(() => {})
    showFailure(failure, sheet)
  } finally {
    atWork.ariaBusy = null
  }
}

/** Anything that a promise may have been rejected with. */
export interface Failure {
  message?: unknown
  /** The person has read it, or what stands in its place. */
  shownToUser?: boolean
}

/** Does something that nobody pressed a button for, and says in the same place what it cannot do. */
export async function attempt(place: Element | undefined, action: () => unknown): Promise<void> {
  try {
    await action()
  } catch (failure) {
    showFailure(failure, place?.closest<HTMLElement>('.sheet'))
  }
}

/** Shows a failure, unless the person has already read it: in the sheet that it comes from, while that is in sight. */
export function showFailure(reason: unknown, sheet?: HTMLElement | null): void {
  const failure: Failure = reason instanceof Object ? reason : { message: reason }
  if (failure.shownToUser) return
  const words = String(failure.message || 'Something went wrong.')
  const isInSight = sheet?.checkVisibility()
  // First the keyboard moves: the field that it leaves may have a word of its own to say.
  if (failure instanceof Unreadable) failure.lead()
  else if (isInSight) goToNamed(words)
  if (isInSight) tell(sheet, words)
  else toast(words, true)
}

/** What a field cannot read. Whoever is told of it is led to the field. */
export class Unreadable extends Error {
  constructor(
    message: string,
    readonly lead: () => void,
  ) {
    super(message)
  }
}

/** As high are three lines. */
const BESIDE_BUTTONS_PX = 50

/** Says in a place's sheet what is wrong there, in place of what was said before. */
export function tell(place: Element | null | undefined, words: string): void {
  const sheet = place?.closest('.sheet')
  const refusal = sheet && $('.refusal', sheet)
  if (!refusal) return
  refusal.textContent = words
  refusal.classList.remove('above')
  const rowsOfButtons = new Set($$('.sheet-foot .btn', sheet).map(({ offsetTop }) => offsetTop))
  refusal.classList.toggle('above', refusal.offsetHeight > BESIDE_BUTTONS_PX || rowsOfButtons.size > 1)
}
