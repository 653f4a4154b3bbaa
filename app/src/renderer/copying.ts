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
