/** The notice line at the foot of the window: one notice at a time, the newest. */
import { need } from './dom'

let hiding: ReturnType<typeof setTimeout> | undefined

export function toast(message: string, bad = false): void {
  const notice = need('#toast')
  notice.textContent = message
  notice.classList.toggle('bad', bad)
  notice.hidden = false
  clearTimeout(hiding)
  hiding = setTimeout(
    () => {
      notice.hidden = true
    },
    bad ? 6500 : 3000,
  )
}
