/** How a dialog ends that has done its work: on a screen, or on the record that it wrote or changed. */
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

/** The same with a record, which opens above the screen it is listed on. */
export async function finishWith(showRecord: (id: number) => Promise<void>, id: number, words: string): Promise<void> {
  redraw()
  await showRecord(id)
  toast(words)
}
