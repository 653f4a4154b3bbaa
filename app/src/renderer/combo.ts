/**
 * A list of choices that is searched by typing any of their words. To the code it is an ordinary select, which holds
 * the chosen value and tells of its change; the box in front of it is what the person sees and types in.
 */

import { html, type Markup } from '../core/html'
import { $$, draw, need } from './dom'
import { byCode, type Choice, type FieldLook, looks, options } from './fields'
import { state } from './state'

const MOST_SHOWN = 60

export function combo(
  id: string,
  choices: readonly Choice[],
  chosen?: string | number | null,
  look?: FieldLook,
): Markup {
  const words = choices.find(({ value }) => String(value) === String(chosen))?.words
  return html`<span class="combo">
    <input data-combo role="combobox" aria-expanded="false" aria-controls="comboList" aria-autocomplete="list" autocomplete="off" value="${words}" ${looks(look)}>
    <select id="${id}" hidden><option value=""></option>${options(choices, chosen)}</select>
  </span>`
}

/** The choice of an account, found by its code or name. Its value is the account's code. */
export const accountCombo = (id: string, code?: string | null, look?: FieldLook, accounts = state.accounts): Markup =>
  combo(id, byCode(accounts), code, { placeholder: 'Account', ...look })

let typedIn: HTMLInputElement | null = null

export function wireCombos(): void {
  const list = document.createElement('div')
  Object.assign(list, { id: 'comboList', popover: 'manual', role: 'listbox' })
  document.body.append(list)

  listen('focusin', (input) => input.select())
  listen('click', (input) => openList(input, ''))
  listen('input', (input) => openList(input, input.value))
  listen('focusout', settle)
  listen('keydown', (input, event) => pressKey(input, event as KeyboardEvent))
  // The press must not take the focus from the box, which would settle it before the choice is made.
  list.addEventListener('mousedown', (event) => event.preventDefault())
  list.addEventListener('click', ({ target }) => {
    const option = (target as Element).closest<HTMLElement>('[role=option]')
    if (option && typedIn) choose(typedIn, option.dataset.value ?? '')
  })
}

function listen(type: string, handler: (input: HTMLInputElement, event: Event) => void): void {
  document.addEventListener(
    type,
    (event) => {
      const input = event.target as HTMLInputElement
      if (input instanceof HTMLInputElement && 'combo' in input.dataset) handler(input, event)
    },
    true,
  )
}

const selectOf = (input: HTMLInputElement) => need<HTMLSelectElement>('select', input.parentElement as HTMLElement)

/** The choices that hold every typed word, those that begin with the typed text first. */
function matches(input: HTMLInputElement, typed: string): HTMLOptionElement[] {
  const text = typed.trim().toLowerCase()
  const words = text.split(/\s+/)
  const found = [...selectOf(input).options].filter(
    (option) => option.value && words.every((word) => option.text.toLowerCase().includes(word)),
  )
  const begins = (option: HTMLOptionElement) => Number(option.text.toLowerCase().startsWith(text))
  return found.sort((one, other) => begins(other) - begins(one))
}

function openList(input: HTMLInputElement, typed: string): void {
  typedIn = input
  const list = need('#comboList')
  const chosen = selectOf(input).value
  const found = matches(input, typed)
  const on = Math.max(0, typed ? 0 : found.findIndex(({ value }) => value === chosen))
  draw(
    list,
    found.length
      ? html`${found
          .slice(0, Math.max(MOST_SHOWN, on + 1))
          .map(
            (option, index) =>
              html`<div role="option" id="${`choice${index}`}" data-value="${option.value}" aria-selected="${String(index === on)}">${option.text}</div>`,
          )}`
      : html`<div class="none">Nothing matches</div>`,
  )
  const box = input.getBoundingClientRect()
  const fitsBelow = box.bottom + 260 < innerHeight
  Object.assign(list.style, {
    left: `${box.left}px`,
    minWidth: `${Math.max(box.width, 220)}px`,
    top: fitsBelow ? `${box.bottom + 3}px` : 'auto',
    bottom: fitsBelow ? 'auto' : `${innerHeight - box.top + 3}px`,
  })
  list.showPopover()
  input.ariaExpanded = 'true'
  highlight(input, on)
}

function highlight(input: HTMLInputElement, index: number): void {
  for (const [at, option] of $$('#comboList [role=option]').entries()) {
    option.ariaSelected = String(at === index)
    if (at !== index) continue
    option.scrollIntoView({ block: 'nearest' })
    input.setAttribute('aria-activedescendant', option.id)
  }
}

function closeList(input: HTMLInputElement): void {
  need('#comboList').hidePopover()
  input.ariaExpanded = 'false'
  input.removeAttribute('aria-activedescendant')
}

function pressKey(input: HTMLInputElement, event: KeyboardEvent): void {
  const isOpen = input.ariaExpanded === 'true'
  const shown = $$('#comboList [role=option]')
  const at = shown.findIndex((option) => option.ariaSelected === 'true')
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (step) {
    event.preventDefault()
    if (isOpen) highlight(input, Math.max(0, Math.min(at + step, shown.length - 1)))
    else openList(input, '')
  } else if (isOpen && (event.key === 'Enter' || event.key === 'Tab')) {
    // With Ctrl the choice is made on the way to confirming the whole form.
    if (event.key === 'Enter' && !event.ctrlKey && !event.metaKey) event.preventDefault()
    const option = shown[at]
    if (option && input.value) choose(input, option.dataset.value ?? '')
    else settle(input)
  } else if (isOpen && event.key === 'Escape') {
    event.preventDefault()
    event.stopPropagation()
    input.value = chosenWords(input)
    closeList(input)
  }
}

function choose(input: HTMLInputElement, value: string): void {
  const select = selectOf(input)
  const isNew = select.value !== value
  select.value = value
  input.value = chosenWords(input)
  closeList(input)
  if (isNew) select.dispatchEvent(new Event('change', { bubbles: true }))
}

const chosenWords = (input: HTMLInputElement) => selectOf(input).selectedOptions[0]?.text ?? ''

/**
 * When the box is left: text that only one choice fits means that one. Any other means none, and never what was chosen
 * before it: the person has typed over that.
 */
function settle(input: HTMLInputElement): void {
  const found = matches(input, input.value)
  if (input.value === chosenWords(input)) closeList(input)
  else choose(input, (input.value.trim() && found.length === 1 && found[0]?.value) || '')
}
