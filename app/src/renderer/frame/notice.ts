/** The notice at the bottom of the window. A new one replaces the old one. */
import { need } from './dom'
import { withCommas } from './format'

let hiding: ReturnType<typeof setTimeout> | undefined

/** The key under which a page stores a notice for the page that follows it. */
const LAST_WORD = 'vx.word'

export function toast(message: string, bad = false): void {
  const notice = need('#toast')
  notice.textContent = withCommas(message)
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

/** Reloads the page, which then shows the notice. */
export function beginAnew(word = ''): void {
  sessionStorage.setItem(LAST_WORD, word)
  // As the menu's Reload does: the page then asks only about unsaved work, and not about cutting people off.
  dispatchEvent(new Event('reload'))
  location.reload()
}

export function sayLastWord(): void {
  const word = sessionStorage.getItem(LAST_WORD)
  sessionStorage.removeItem(LAST_WORD)
  if (word) toast(word)
}
