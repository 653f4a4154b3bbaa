/** The notice line at the foot of the window: one notice at a time, the newest. */
import { need } from './dom'

let hiding: ReturnType<typeof setTimeout> | undefined

/** Where a page leaves its last word for the one that follows it. */
const LAST_WORD = 'vx.word'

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

/** Begins with a fresh page, which says the word: here nobody could read it any more. */
export function beginAnew(word = ''): void {
  sessionStorage.setItem(LAST_WORD, word)
  // As the menu does it: the page asks other things when it goes for good.
  dispatchEvent(new Event('reload'))
  location.reload()
}

export function sayLastWord(): void {
  const word = sessionStorage.getItem(LAST_WORD)
  sessionStorage.removeItem(LAST_WORD)
  if (word) toast(word)
}
