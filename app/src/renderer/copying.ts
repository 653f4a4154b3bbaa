/** A text that the person takes elsewhere, such as a link. */
import { html, type Markup, Piece } from '../core/html'
import { whenDrawn } from './dom'
import { toast } from './notice'

class Copied extends Piece {
  #control: HTMLInputElement | undefined

  constructor(
    readonly caption: string,
    readonly text: string,
  ) {
    super()
  }

  override draw(): Markup {
    return html`<label class="field"><span>${this.caption}</span><input readonly value="${this.text}" ${whenDrawn<HTMLInputElement>(
      (control) => {
        this.#control = control
        control.addEventListener('focus', () => control.select())
      },
    )}></label>`
  }

  /** Where the clipboard is refused, the text is selected for the keyboard. */
  copy = async (): Promise<void> => {
    this.#control?.select()
    try {
      await navigator.clipboard.writeText(this.text)
      toast('Copied.')
    } catch {
      toast('It is selected. Press Ctrl+C to copy it.', true)
    }
  }
}

export const copied = (caption: string, text: string): Copied => new Copied(caption, text)

/** Texts that a person takes somewhere else. */
import { html, type Markup } from '../core/html'
import { toast } from './notice'
import { button } from './pieces'

/** A text in large type, and a button that copies it. */
export const toCopy = (text: string, { words = 'Copy', copied = 'Copied.' } = {}): Markup =>
  html`<div class="to-copy"><code>${text}</code>${button(words, (button) => copy(button, copied), 'sm')}</div>`

async function copy(button: HTMLElement, copied: string): Promise<void> {
  const text = button.previousElementSibling as HTMLElement
  try {
    await navigator.clipboard.writeText(text.textContent)
    toast(copied)
  } catch {
    getSelection()?.selectAllChildren(text)
    toast('It is selected. Press Ctrl+C to copy it.', true)
  }
}
