/** A field whose choices are searched by typing any of their words. */
import { html, type Markup } from '../core/html'
import type { Duty } from '../core/ledger/own-accounts'
import { touch } from './dialog'
import { $$, draw, need } from './dom'
import { byCode, type Choice, Field, type Look, optional } from './field'
import { attempt } from './press'
import { accountFor, state } from './state'

const MOST_SHOWN = 60

class ComboField<Value> extends Field<Value> {
  readonly kind = 'combo'
  /** Whether a text that is none of the choices stands for itself. */
  readonly takesText: boolean = false
  #typed: string
  #chosen: Choice<Value> | undefined
  /** Whether something was typed that has not been taken for a choice yet. */
  #isUnsettled = false

  constructor(
    caption: string,
    private choices: readonly Choice<Value>[],
    chosen?: Value | null,
    look?: Look,
  ) {
    super(caption, look)
    this.#chosen = choices.find(({ value }) => value === chosen)
    this.#typed = this.#chosen?.words ?? ''
  }

  get held(): string {
    return this.#typed.trim()
  }

  get value(): Value {
    return this.#chosen ? this.#chosen.value : this.valueOfText()
  }

  protected valueOfText(): Value {
    if (!this.held && this.isOptional) return null as Value
    return this.refuse(this.held ? `nothing in the list is called “${this.held}”.` : 'choose one.')
  }

  set value(value: Value | null) {
    this.choose(this.choices.find((choice) => choice.value === value))
  }

  protected wordsOf(value: Value): string {
    return this.choices.find((choice) => choice.value === value)?.words ?? String(value)
  }

  protected drawControl(): Markup {
    return html`<input role="combobox" aria-expanded="false" aria-controls="comboList" aria-autocomplete="list" autocomplete="off" value="${this.#typed}" ${this.wired(
      (control) => this.#listen(control as HTMLInputElement),
    )}>`
  }

  #listen(input: HTMLInputElement): void {
    input.addEventListener('click', () => list.open(input, this, ''))
    input.addEventListener('input', () => {
      this.#typed = input.value
      this.#chosen = undefined
      this.#isUnsettled = true
      list.open(input, this, this.#typed)
    })
    input.addEventListener('focusout', () => this.settle())
    input.addEventListener('keydown', (event) => list.pressKey(input, this, event))
  }

  /** The choices that hold every typed word: first the one of just that name or code, then those that begin with it. */
  matches(typed: string): Choice<Value>[] {
    const text = typed.trim().toLowerCase()
    const words = text.split(/\s+/)
    const found = this.choices.filter((choice) => {
      const searched = `${choice.words} ${choice.about ?? ''}`.toLowerCase()
      return words.every((word) => searched.includes(word))
    })
    const closeness = (choice: Choice<Value>) =>
      isCalled(choice, text) ? 2 : Number(choice.words.toLowerCase().startsWith(text))
    return found.sort((one, other) => closeness(other) - closeness(one))
  }

  isChosen(choice: Choice<Value> | undefined): boolean {
    return choice === this.#chosen
  }

  choose(choice: Choice<Value> | undefined): void {
    const isNew = choice !== this.#chosen
    this.#chosen = choice
    this.#typed = choice?.words ?? ''
    this.#isUnsettled = false
    if (this.control) Object.assign(this.control, { value: this.#typed, ariaInvalid: null })
    list.close()
    if (isNew) this.tellOfChange()
  }

  /** Adds what was typed to the choices, and chooses it. */
  async add(): Promise<void> {
    list.close()
    const added = (await this.look.add?.(this.held)) as Choice<Value> | null
    if (!added) return
    this.choices = [...this.choices, added]
    this.choose(added)
  }

  /**
   * When the box is left, its text means the choice of just that name or code, else the only one that it fits, unless it
   * can stand for itself.
   */
  settle(): void {
    list.close()
    if (!this.#isUnsettled) return
    this.#isUnsettled = false
    const [first, ...others] = this.held ? this.matches(this.held) : []
    const isTheOnlyOne = !others.length && !this.takesText
    if (first && (isTheOnlyOne || isCalled(first, this.held.toLowerCase()))) this.choose(first)
    else this.tellOfChange()
  }
}

class SuggestField<Value> extends ComboField<Value | string> {
  override readonly takesText = true

  protected override valueOfText(): string {
    return this.held
  }
}

const isCalled = ({ words, code }: Choice<unknown>, text: string): boolean =>
  words.toLowerCase() === text || code?.toLowerCase() === text

/** One of many, found by typing. None is chosen unless one is given. */
export const comboField = <Value>(
  caption: string,
  choices: readonly Choice<Value>[],
  chosen?: Value | null,
  look?: Look,
) => new ComboField(caption, choices, chosen, look)

/** A text, for which there are suggestions. Its value is that of the one that was chosen, or else the text. */
export const suggestField = <Value>(caption: string, choices: readonly Choice<Value>[], look?: Look) =>
  new SuggestField<Value>(caption, choices, null, look)

/** An account, found by its code or name. Its value is the code. */
export const accountField = (caption: string, code?: string | null, accounts = state.accounts, look?: Look) =>
  comboField(caption, byCode(accounts), code, look)

/** The same for the account that does something here. Left empty, it means the one that the program would take or make. */
export const ownAccountField = (caption: string, duty: Duty, accounts: typeof state.accounts, look?: Look) =>
  optional(
    accountField(caption, accountFor(duty)?.code, accounts, { placeholder: 'The usual one, made if missing', ...look }),
  )

/** The one list of choices, which stands under the box that is typed in. */
const list = {
  place: null as HTMLElement | null,
  input: null as HTMLInputElement | null,

  open<Value>(input: HTMLInputElement, field: ComboField<Value>, typed: string): void {
    this.place ??= makeList()
    this.input = input
    const found = field.matches(typed)
    const chosen = found.findIndex((choice) => field.isChosen(choice))
    // What stands for itself is no choice until somebody makes one, and nothing is added by leaving the box.
    const on = !found.length || (typed && field.takesText) ? -1 : Math.max(0, typed ? 0 : chosen)
    draw(
      this.place,
      found.length
        ? found
            .slice(0, Math.max(MOST_SHOWN, on + 1))
            .map(
              ({ words, about }, at) =>
                html`<div role="option" id="${`choice${at}`}">${words} ${about && html`<span class="dim">${about}</span>`}</div>`,
            )
        : html`<div class="none">${field.look.none?.(typed.trim()) ?? 'Nothing matches'}</div>
            ${field.look.add && html`<div role="option" id="choice0">Add “${typed.trim()}”</div>`}`,
    )
    for (const [at, option] of $$('[role=option]', this.place).entries()) {
      option.addEventListener('click', () => {
        const choice = found[at]
        if (!choice) return attempt(input, () => field.add())
        if (!field.isChosen(choice)) touch(input)
        field.choose(choice)
      })
    }
    putUnder(this.place, input)
    this.place.showPopover()
    input.ariaExpanded = 'true'
    this.highlight(on)
  },

  close(): void {
    this.place?.hidePopover()
    if (this.input) this.input.ariaExpanded = 'false'
    this.input?.removeAttribute('aria-activedescendant')
    this.input = null
  },

  highlight(on: number): void {
    for (const [at, option] of $$('#comboList [role=option]').entries()) {
      option.ariaSelected = String(at === on)
      if (at !== on) continue
      option.scrollIntoView({ block: 'nearest' })
      this.input?.setAttribute('aria-activedescendant', option.id)
    }
  },

  pressKey<Value>(input: HTMLInputElement, field: ComboField<Value>, event: KeyboardEvent): void {
    const isOpen = this.input === input
    const options = $$('#comboList [role=option]')
    const at = options.findIndex((option) => option.ariaSelected === 'true')
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) {
      event.preventDefault()
      if (isOpen) this.highlight(Math.max(0, Math.min(at + step, options.length - 1)))
      else this.open(input, field, '')
    } else if (isOpen && (event.key === 'Enter' || event.key === 'Tab')) {
      // With Ctrl the choice is made on the way to confirming the whole form.
      if (event.key === 'Enter' && !event.ctrlKey && !event.metaKey) event.preventDefault()
      if (field.held && !options.length && event.key === 'Enter') event.stopPropagation()
      else if (field.held) options[at]?.click()
      else field.settle()
    } else if (isOpen && event.key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      this.close()
    }
  },
}

function makeList(): HTMLElement {
  const place = document.createElement('div')
  Object.assign(place, { id: 'comboList', popover: 'manual', role: 'listbox' })
  // The press must not take the focus from the box, which would settle it before the choice is made.
  place.addEventListener('mousedown', (event) => event.preventDefault())
  document.body.append(place)
  return need('#comboList')
}

function putUnder(place: HTMLElement, input: HTMLElement): void {
  const box = input.getBoundingClientRect()
  const fitsBelow = box.bottom + 260 < innerHeight
  Object.assign(place.style, {
    left: `${box.left}px`,
    minWidth: `${Math.max(box.width, 220)}px`,
    top: fitsBelow ? `${box.bottom + 3}px` : 'auto',
    bottom: fitsBelow ? 'auto' : `${innerHeight - box.top + 3}px`,
  })
}
