/**
 * Hasty hands press twice. The second press is not meant for what the first has opened or laid bare: it would close a
 * sheet unseen, or confirm it unread.
 */

/** How soon the second press of Enter follows. Double clicks are counted by the mouse itself. */
const DOUBLE_PRESS_MS = 400

let changedAt = 0
let pressed: MouseEvent | KeyboardEvent | undefined

/** Whatever puts something else under the person's hands, or takes it away, calls it. */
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
