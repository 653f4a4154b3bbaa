/** Finding and filling the elements of the page. */
import type { Markup } from '../core/html'

/** The first element that a selector finds, or null. */
export const $ = <Found extends HTMLElement = HTMLElement>(selector: string, within: ParentNode = document) =>
  within.querySelector<Found>(selector)

/** Every element that a selector finds. */
export const $$ = <Found extends HTMLElement = HTMLElement>(selector: string, within: ParentNode = document) => [
  ...within.querySelectorAll<Found>(selector),
]

/** An element that has to be there. */
export function need<Found extends HTMLElement = HTMLElement>(selector: string, within: ParentNode = document): Found {
  const found = $<Found>(selector, within)
  if (!found) throw new Error(`Nothing on the page is ${selector}.`)
  return found
}

/** Replaces what an element holds. A control that had the focus gets it back when the new markup has one of its id. */
export function draw(element: Element, markup: Markup): void {
  const focused = element.contains(document.activeElement) ? document.activeElement : null
  const caret = focused instanceof HTMLInputElement ? focused.selectionStart : null
  element.innerHTML = markup.text
  if (!focused?.id) return
  const successor = document.getElementById(focused.id)
  successor?.focus({ preventScroll: true })
  if (caret !== null && successor instanceof HTMLInputElement) successor.setSelectionRange(caret, caret)
}

/** What a field holds: typed text without the blanks at both ends, or the value of the chosen option. */
export const value = (selector: string, within?: ParentNode): string =>
  need<HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>(selector, within).value.trim()

export const checked = (selector: string, within?: ParentNode): boolean =>
  need<HTMLInputElement>(selector, within).checked

/**
 * Runs an action at each click on any of the elements that a selector finds now. While the action is still at work
 * the element is busy and takes no further click, so a double click never posts twice.
 */
export function onClick<Pressed extends HTMLElement = HTMLButtonElement>(
  selector: string,
  action: (pressed: Pressed, event: MouseEvent) => unknown,
  within?: ParentNode,
): void {
  for (const element of $$<Pressed>(selector, within)) {
    element.addEventListener('click', (event) => whileBusy(element, () => action(element, event)))
  }
}

export async function whileBusy(element: HTMLElement, action: () => unknown): Promise<void> {
  if (element.ariaBusy === 'true') return
  element.ariaBusy = 'true'
  try {
    await action()
  } finally {
    element.ariaBusy = null
  }
}

/** Runs an action whenever one of the fields that a selector finds now takes another value. */
export function onChange<Field extends HTMLElement = HTMLInputElement>(
  selector: string,
  action: (field: Field) => unknown,
  within?: ParentNode,
): void {
  for (const field of $$<Field>(selector, within)) field.addEventListener('change', () => action(field))
}
