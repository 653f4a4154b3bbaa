/** Texts that the person copies, such as a link or a key. */
import { html, type Markup, Piece } from '../../core/html'
import { button } from './buttons'
import { whenDrawn } from './dom'
import { CTRL } from './keys'
import { toast } from './notice'
import { here } from './rights'

class Copied extends Piece {
  #control: HTMLInputElement | HTMLTextAreaElement | undefined

  constructor(
    readonly caption: string,
    readonly text: string,
    readonly said = 'Copied.',
  ) {
    super()
  }

  override draw(): Markup {
    const wired = whenDrawn<HTMLInputElement | HTMLTextAreaElement>((control) => {
      this.#control = control
      control.addEventListener('focus', () => control.select())
    })
    return html`<label class="field"><span>${this.caption}</span>${
      this.text.includes('\n')
        ? html`<textarea readonly rows="10" class="code" ${wired}>${this.text}</textarea>`
        : html`<input readonly value="${this.text}" ${wired}>`
    }</label>`
  }

  copy = (): Promise<void> => copy(this.text, () => this.#control?.select(), this.said)
}

/** A long text in a field. A button of the dialog copies it with `copy`; `said` is the notice after that. */
export const copied = (caption: string, text: string, said?: string): Copied => new Copied(caption, text, said)

/** A short text in large type, with a button that copies it. */
export const toCopy = (text: string, { words = 'Copy', done = 'Copied.' } = {}): Markup => {
  const copyIt = ({ previousElementSibling: shown }: HTMLElement) =>
    copy(text, () => shown && getSelection()?.selectAllChildren(shown), done)
  return html`<div class="to-copy"><code>${text}</code>${button(words, here(copyIt), 'sm')}</div>`
}

/**
 * If the browser refuses access to the clipboard, the text stays selected, so that the person can copy it with the
 * keyboard.
 */
async function copy(text: string, select: () => void, done: string): Promise<void> {
  select()
  try {
    await navigator.clipboard.writeText(text)
    toast(done)
  } catch {
    toast(`It is selected. Press ${CTRL}+C to copy it.`, true)
  }
}
