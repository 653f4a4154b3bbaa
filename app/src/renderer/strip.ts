/** A line above every screen, for what has to stay known while it holds. */
import type { Markup } from '../core/html'
import { $, draw, need } from './dom'

/** Draws the line of this id anew, or takes it away when there is nothing to say. */
export function drawStrip(id: string, words: Markup | false): void {
  $(`#${id}`)?.remove()
  if (!words) return
  const strip = document.createElement('div')
  Object.assign(strip, { id, className: 'strip', role: 'status' })
  draw(strip, words)
  need('.top').after(strip)
}
