/** Which screen is shown, and the two places that a screen draws into: its body and its buttons in the title bar. */

import { html, type Markup } from '../core/html'
import { draw, need } from './dom'
import { closeCoMenu } from './menu'
import { empty } from './pieces'
import { type ScreenKey, screens, TITLES } from './screens'
import { markCurrent } from './sidebar'
import { state } from './state'

let turn = 0
let drawn: ScreenKey | null = null

/** Shows a screen. One that no room has registered is not there to be shown. */
export function show(key: ScreenKey): void {
  if (!screens[key]) return
  state.screen = key
  turn++
  drawn = null
  need('#screenTitle').textContent = TITLES[key]
  draw(need('#topActions'), html``)
  closeCoMenu()
  markCurrent(key)
  redraw()
}

/** Draws the current screen again. A dialog calls it after it has changed what the screen may show. */
export async function redraw(): Promise<void> {
  const key = state.screen
  try {
    await screens[key]?.()
  } catch (failure) {
    // What the screen before it showed must not stand under this one's title.
    if (key === state.screen && drawn !== key) drawRefusal(failure)
    throw failure
  }
}

/** Says in place of a screen why there is none. */
export function drawRefusal(failure: unknown): void {
  draw(need('#screen'), empty('Nothing to show', (failure as Error).message))
}

/**
 * Every screen routine begins with it, before it asks for anything. When two draws overlap only the newest reaches the
 * window: `draw` stops the routine of an older one.
 */
export function newPage() {
  const mine = ++turn
  return {
    /** False while the screen only asks for fresh figures, in place of those that it shows. */
    isNew: drawn !== state.screen,
    draw(body: Markup, buttons = html``): void {
      if (mine !== turn) throw Object.assign(new Error('A newer screen took its place.'), { shownToUser: true })
      const screen = need('#screen')
      const top = drawn === state.screen ? screen.scrollTop : 0
      const focused = screen.contains(document.activeElement) ? document.activeElement?.id : ''
      drawn = state.screen
      draw(need('#topActions'), buttons)
      draw(screen, body)
      // Once the routine has filled in its lists, the person is where they were.
      queueMicrotask(() => {
        screen.scrollTop = top
        // To the browser the way there and back is no move at all: it would not tell the lists.
        screen.dispatchEvent(new Event('scroll'))
        if (focused && document.activeElement === document.body)
          document.getElementById(focused)?.focus({ preventScroll: true })
      })
    },
  }
}
