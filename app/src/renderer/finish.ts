/** How a dialog ends that has done its work. */
import { closeModal } from './dialog'
import { toast } from './notice'
import { redraw, show } from './page'
import type { ScreenKey } from './screens'
import { state } from './state'

/** Shows a screen as it stands now, with a word on what was done. */
export function finishOn(screen: ScreenKey, words: string, bad = false): void {
  closeModal()
  if (state.screen === screen) redraw()
  else show(screen)
  toast(words, bad)
}
