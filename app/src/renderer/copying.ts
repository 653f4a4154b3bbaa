/** Texts that the person takes elsewhere: a link to send, or a few characters to type. */
import { html, type Markup, Piece } from '../core/html'
import { whenDrawn } from './dom'
import { toast } from './notice'
import { button } from './pieces'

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

  copy = (): Promise<void> => copy(this.text, () => this.#control?.select())
}

/** A long text in a field, copied by a button of the dialog. */
export const copied = (caption: string, text: string): Copied => new Copied(caption, text)

/** A short text in large type, beside the button that copies it. */
export const toCopy = (text: string, { words = 'Copy', done = 'Copied.' } = {}): Markup => {
  const copyIt = ({ previousElementSibling: shown }: HTMLElement) =>
    copy(text, () => shown && getSelection()?.selectAllChildren(shown), done)
  return html`<div class="to-copy"><code>${text}</code>${button(words, copyIt, 'sm')}</div>`
}

/** Where the clipboard is refused, the text is selected for the keyboard. */
async function copy(text: string, select: () => void, done = 'Copied.'): Promise<void> {
  select()
  try {
    await navigator.clipboard.writeText(text)
    toast(done)
  } catch {
    toast('It is selected. Press Ctrl+C to copy it.', true)
  }
}
