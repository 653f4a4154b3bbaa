/**
 * What a press does. While it is at work the same sheet or button takes no further press, so a double click never posts
 * twice. What it cannot do is said where the person is.
 */
import { html, type Markup } from '../core/html'
import { redrawSheets } from './dialog'
import { $, $$, whenDrawn } from './dom'
import { drawAnew } from './done'
import { goToNamed } from './keyboard'
import { toast } from './notice'
import { redraw } from './page'
import type { Offer } from './rights'

/** Stands in a button's tag. What the button comes to can be read there too. */
export const press = (action: ((pressed: HTMLElement) => unknown) & Partial<Offer>): Markup =>
  html`${action.comesTo !== undefined && html`data-comes-to="${action.comesTo}"`} ${whenDrawn((button) =>
    button.addEventListener('click', () => whileBusy(button, () => action(button))),
  )}`

export async function whileBusy(pressed: HTMLElement, action: () => unknown): Promise<void> {
  const sheet = pressed.closest<HTMLElement>('.sheet')
  const atWork = sheet ?? pressed
  if (atWork.ariaBusy === 'true') return
  atWork.ariaBusy = 'true'
  tell(sheet, '')
  try {
    await action()
  } catch (failure) {
    showFailure(await besideTheTruth(failure, pressed), sheet)
  } finally {
    atWork.ariaBusy = null
  }
}

/**
 * Somebody at another computer may have changed the record meanwhile: the refusal stands beside what is true now. And
 * whoever is told that an answer was lost, and to look whether the change is there, finds all as it stands; when that
 * cannot be had either, they are told so in its place.
 */
async function besideTheTruth(failure: unknown, pressed: HTMLElement): Promise<unknown> {
  if (failure instanceof Unreadable) return failure
  if (!(failure as Failure).isUnanswered) {
    const sheet = pressed.closest<HTMLElement>('.sheet')
    // What was typed elsewhere on a screen stays. A row's own button only says what is to become of the row.
    if (sheet) await redrawSheets(sheet).catch(() => {})
    else if (pressed.closest('tbody')) await redraw().catch(() => {})
    return failure
  }
  return drawAnew().then(
    () => failure,
    (why) => why,
  )
}

/** Anything that a promise may have been rejected with. */
export interface Failure {
  message?: unknown
  /** Another computer may have done it all the same. */
  isUnanswered?: boolean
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
