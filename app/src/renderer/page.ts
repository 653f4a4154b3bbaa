/** Which screen is shown, and the two places that it is drawn into: the body, and its buttons in the title bar. */
import { html } from '../core/html'
import { $$, draw, need } from './dom'
import { closeCoMenu } from './menu'
import { empty, panel } from './pieces'
import { isOffered, type Offer, offer } from './rights'
import { type Page, type ScreenKey, screens, TITLES } from './screens'
import { markCurrent } from './sidebar'
import { refreshAccounts, state } from './state'

/** An answer that takes no longer needs no word on it. */
const PATIENCE_MS = 150

/** Counts the drawings, of which only the newest reaches the window. */
let turn = 0
let drawn: ScreenKey | null = null
/** The record that the screen shows in place of them all. */
let shown: number | undefined

/** Shows a screen, or one of its records by its id, if there is one for the person. */
export function show(key: ScreenKey, id?: number): void {
  if (!isOffered(key)) return
  state.screen = key
  shown = id
  drawn = null
  need('#screenTitle').textContent = TITLES[key]
  replace(() => draw(need('#topActions'), ''))
  closeCoMenu()
  markCurrent(key)
  const waiting = setTimeout(
    () => drawn !== key && draw(need('#screen'), html`<p class="loading">Loading…</p>`),
    PATIENCE_MS,
  )
  // The accounts are asked for first, so they are there before anything that the screen asks for.
  Promise.all([refreshAccounts(), redraw()]).finally(() => clearTimeout(waiting))
}

/** Offers a screen, or one of its records. */
export const leadsTo = (key: ScreenKey, id?: number): Offer => offer(key, () => show(key, id))

/** Draws the current screen again, in place of what it shows. */
export async function redraw(): Promise<void> {
  const key = state.screen
  const mine = ++turn
  try {
    const answer = await screens[key](shown)
    if (answer && mine === turn) fill(key, answer)
  } catch (failure) {
    // What the screen before it showed must not stand under this one's title.
    if (mine === turn && drawn !== key) drawRefusal(failure)
    throw failure
  }
}

/** Whether a screen is drawn in place of itself: the person goes on where they were. */
export const isDrawnAgain = (key: ScreenKey): boolean => drawn === key

function fill(key: ScreenKey, { title = TITLES[key], body, buttons }: Page): void {
  const screen = need('#screen')
  const scrollers = () => [screen, ...$$('.scrolls', screen)]
  const tops = isDrawnAgain(key) ? scrollers().map(({ scrollTop }) => scrollTop) : [0]
  drawn = key
  need('#screenTitle').textContent = title
  replace(() => {
    draw(need('#topActions'), buttons)
    draw(screen, body)
  })
  for (const [at, scroller] of scrollers().entries()) {
    scroller.scrollTop = tops[at] ?? scroller.scrollTop
    // To the browser the way there and back is no move at all: it would not tell the lists.
    scroller.dispatchEvent(new Event('scroll'))
  }
}

/** Draws in place of something. When that takes away the control that has the keyboard, the person goes on in the screen. */
function replace(drawing: () => void): void {
  const isHere = need('.main').contains(document.activeElement)
  drawing()
  if (isHere && document.activeElement === document.body) need('#screen').focus({ preventScroll: true })
}

/** Says in place of a screen why there is none. */
export function drawRefusal(failure: unknown): void {
  draw(need('#screen'), panel('', empty('Nothing to show', (failure as Error).message)))
}
