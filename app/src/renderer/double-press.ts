/**
 * Ignores the second press of a double click, or of a repeated Enter, when the first has changed what is on the screen.
 * It would otherwise close or confirm a sheet that the person has not read.
 */

/** How soon a second Enter counts as part of a double press. The browser itself counts double clicks. */
const DOUBLE_PRESS_MS = 400

let changedAt = 0
let pressed: MouseEvent | KeyboardEvent | undefined

/** Has to be called whenever a sheet or question opens or closes, or a form stops to ask about what was typed. */
export function ignoreSecondPress(): void {
  changedAt = performance.now()
}

export function wireDoublePress(): void {
  window.addEventListener('mousedown', judge, true)
  window.addEventListener('click', (event) => event.detail > 0 && judge(event), true)
  window.addEventListener('keydown', (event) => ['Control', 'Meta'].includes(event.key) || judge(event), true)
}

function judge(event: MouseEvent | KeyboardEvent): void {
  const isSecond = event instanceof KeyboardEvent ? isEnterAgain(event) : event.detail > 1
  if (isSecond && pressed && changedAt > pressed.timeStamp) {
    event.preventDefault()
    event.stopImmediatePropagation()
  } else pressed = event
}

const isEnterAgain = ({ key, ctrlKey, repeat, timeStamp }: KeyboardEvent) =>
  key === 'Enter' &&
  pressed instanceof KeyboardEvent &&
  pressed.key === key &&
  pressed.ctrlKey === ctrlKey &&
  (repeat || timeStamp - pressed.timeStamp < DOUBLE_PRESS_MS)
