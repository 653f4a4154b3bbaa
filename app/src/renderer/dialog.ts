/** The one dialog sheet, above everything but the search palette and the notice. */

import { html, type Markup } from '../core/html'
import { $, $$, draw, need } from './dom'
import { ignoreSecondPress } from './haste'
import { toast } from './notice'

let openedFrom: Element | null = null

/** Opens the sheet, in place of the one that may be open, and gives the focus to its first field. */
export function modal(title: string, body: Markup, foot?: Markup): HTMLElement {
  const layer = need('#modal')
  if (layer.hidden) openedFrom = document.activeElement
  const sheet = need('#sheet')
  draw(
    sheet,
    html`<h2 id="sheetTitle">${title}</h2>
      <div class="sheet-body">${body}</div>
      ${foot && html`<div class="sheet-foot">${foot}</div>`}`,
  )
  layer.hidden = false
  ignoreSecondPress()
  setBehindInert(true)
  enterSheet()
  return sheet
}

/** Gives the keyboard to the sheet's first field. One that is only read takes the keys that scroll it. */
export function enterSheet(): void {
  const body = need('#sheet .sheet-body')
  const first = $(':is(input, select, textarea):not([hidden], [disabled], [type=hidden])', body)
  if (!first) body.tabIndex = 0
  const start = first ?? body
  start.focus()
  if (start instanceof HTMLInputElement) start.select()
}

export function closeModal(): void {
  const layer = need('#modal')
  if (layer.hidden) return
  layer.hidden = true
  ignoreSecondPress()
  setBehindInert(false)
  if (openedFrom instanceof HTMLElement && openedFrom.isConnected) openedFrom.focus({ preventScroll: true })
}

/** Clears the way for a command from outside the sheet, unless something typed would be lost: the person is told. */
export function makeWay(): boolean {
  const fields = need('#modal').hidden ? [] : $$<HTMLInputElement>('#sheet :is(input, textarea)')
  if (fields.some(({ value, defaultValue }) => value !== defaultValue)) {
    toast('What you are typing would be lost. Finish it or close it first.', true)
    return false
  }
  closeModal()
  return true
}

/** Runs an action whenever the sheet has closed. */
export function whenClosed(action: () => unknown): void {
  const layer = need('#modal')
  new MutationObserver(() => layer.hidden && action()).observe(layer, { attributeFilter: ['hidden'] })
}

/** Keeps the keyboard inside an open sheet. */
function setBehindInert(inert: boolean): void {
  for (const selector of ['#shell', '#noCompany']) need(selector).inert = inert
}

/**
 * Escape, a click on the backdrop and any control marked `data-close` close the sheet. Enter in a field confirms it, and
 * so does Ctrl+Enter anywhere.
 */
export function wireDialog(): void {
  const layer = need('#modal')
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !event.defaultPrevented) closeModal()
  })
  // A drag that began in the sheet, selecting text, may end on the backdrop: that is no click on it.
  let pressedOn: EventTarget | null = null
  layer.addEventListener('mousedown', (event) => {
    pressedOn = event.target
  })
  layer.addEventListener('click', (event) => {
    const onBackdrop = event.target === layer && pressedOn === layer
    if (onBackdrop || (event.target as Element).closest('[data-close]')) closeModal()
  })
  layer.addEventListener('keydown', (event) => {
    if (event.defaultPrevented) return
    if (event.key === 'Tab') turnRound(event)
    const confirms = event.ctrlKey || event.metaKey || (event.target as Element).matches('input, select')
    if (event.key !== 'Enter' || !confirms) return
    event.preventDefault()
    $('#sheet .btn.primary:not([disabled])')?.click()
  })
}

/** From the last control the tabulator goes on to the first, and back. */
function turnRound(event: KeyboardEvent): void {
  const controls = $$('#sheet :is(a, button, input, select, textarea, [tabindex="0"]):not([disabled])').filter(
    (control) => control.checkVisibility(),
  )
  const [from, to] = event.shiftKey ? [controls[0], controls.at(-1)] : [controls.at(-1), controls[0]]
  if (document.activeElement !== from) return
  event.preventDefault()
  to?.focus()
}
