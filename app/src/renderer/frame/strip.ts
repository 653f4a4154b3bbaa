/** Lines above every screen, for information that has to stay visible. */
import type { Markup } from '../../core/html'
import { $, draw, need } from './dom'

/** Draws the line with this id, or removes it when `words` is false. */
export function drawStrip(id: string, words: Markup | false): void {
  $(`#${id}`)?.remove()
  if (!words) return
  const strip = document.createElement('div')
  Object.assign(strip, { id, className: 'strip', role: 'status' })
  draw(strip, words)
  need('.top').after(strip)
}
