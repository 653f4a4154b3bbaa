/**
 * Hasty hands press twice. The second press is not meant for what the first has opened or laid bare: it would close a
 * sheet unseen, or confirm it unread.
 */

/** How soon the second press of Enter follows. Double clicks are counted by the mouse itself. */
const DOUBLE_PRESS_MS = 400

let turnedAt = 0
let pressed = { key: '', at: 0 }

/** Whatever puts something else under the person's hands, or takes it away, tells it here. */
export function turned(): void {
  turnedAt = performance.now()
}

export function wireHaste(): void {
  for (const type of ['mousedown', 'click', 'keydown'] as const) window.addEventListener(type, judge, true)
}

function judge(event: MouseEvent | KeyboardEvent): void {
  const key = event instanceof KeyboardEvent ? event.key : 'mouse'
  // A click without a count was made by a key; the keys held with Enter are no press of their own.
  if (event.detail === 0 && ['mouse', 'Control', 'Meta'].includes(key)) return
  const isSecond = event instanceof KeyboardEvent ? isEnterAgain(event) : event.detail > 1
  if (isSecond && turnedAt > pressed.at) {
    event.preventDefault()
    event.stopImmediatePropagation()
  } else pressed = { key, at: event.timeStamp }
}

const isEnterAgain = ({ key, repeat, timeStamp }: KeyboardEvent) =>
  key === 'Enter' && pressed.key === 'Enter' && (repeat || timeStamp - pressed.at < DOUBLE_PRESS_MS)
