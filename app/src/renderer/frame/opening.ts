/** Tells how far a company from elsewhere has been taken over, while the window waits for that. */
import type { Answer } from '../../api'
import { toast } from './notice'

const TELL_EVERY_MS = 1000

const waiting = new Set<Promise<unknown>>()
let telling: ReturnType<typeof setInterval> | undefined

/** Any call may have to wait for it: the file of the open books can be replaced by one from elsewhere. */
export function tellWhileWaitingFor(call: Promise<unknown>): void {
  waiting.add(call)
  telling ??= setInterval(() => tell().catch(() => {}), TELL_EVERY_MS)
  const end = () => {
    waiting.delete(call)
    if (waiting.size) return
    clearInterval(telling)
    telling = undefined
  }
  call.then(end, end)
}

async function tell(): Promise<void> {
  const { percent } = (await vx.call('app:opening')) as Answer<'app:opening'>
  if (percent !== null) toast(`Writing the records of these books into a new file: ${percent}% done.`)
}
