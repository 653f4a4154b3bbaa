/** How the dialogs of selling end. */
import { closeModal, redraw, show, state, toast } from '../frame'

/** Shows the invoices as they stand now, with a word on what was done. */
export function finish(words: string): void {
  closeModal()
  if (state.screen === 'invoices') redraw()
  else show('invoices')
  toast(words)
}
