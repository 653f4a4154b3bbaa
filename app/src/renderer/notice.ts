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

/** Anything that a promise may have been rejected with. */
export interface Failure {
  message?: unknown
  /** The person has read it, or what stands in its place. */
  shownToUser?: boolean
}

/** Shows a failure, unless the person has already read it. */
export function showFailure(reason: unknown): void {
  const failure: Failure = reason instanceof Object ? reason : { message: reason }
  if (!failure.shownToUser) toast(String(failure.message || 'Something went wrong.'), true)
}
