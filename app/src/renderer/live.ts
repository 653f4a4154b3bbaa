/** Places of the page that follow something: what is being typed, or what the books answer. */
import { type Drawable, html, type Markup, Piece } from '../core/html'
import { draw, whenDrawn } from './dom'
import { attempt } from './press'

const followers = new Map<HTMLElement, () => void>()

/** Shows what the person's typing comes to, at every stroke. */
export const live = (reckon: () => Drawable): Markup =>
  html`<span class="live" ${whenTyped((place) => {
    const markup = html`${reckon()}`
    if (shown.get(place) !== markup.text) draw(place, markup)
    shown.set(place, markup.text)
  })}></span>`

const shown = new WeakMap<HTMLElement, string>()

/** Stands in an element's tag: runs as soon as that is in the page, and after everything that is typed. */
export const whenTyped = (action: (element: HTMLElement) => void): Markup =>
  whenDrawn((element) => followWith(element, () => action(element)))

/** Runs an action now, and after everything that is typed for as long as the element is in the page. */
export function followWith(element: HTMLElement, action: () => void): void {
  followers.set(element, action)
  action()
}

/** Tells all that follow the typing. Whoever changes a field in the person's stead calls it. */
export function follow(): void {
  for (const [element, action] of followers) {
    if (element.isConnected) action()
    else followers.delete(element)
  }
}

export function wireFollowing(): void {
  for (const change of ['input', 'change']) document.addEventListener(change, follow)
}

/**
 * A place that asks for what it shows, each time it is drawn. What it showed last stands until the answer has come. However
 * often it is asked again, only the newest answer is drawn.
 */
export class Part extends Piece {
  #place: HTMLElement | undefined
  #turn = 0
  #shown: Drawable

  constructor(
    readonly ask: () => Promise<Drawable>,
    meanwhile?: Drawable,
  ) {
    super()
    this.#shown = meanwhile
  }

  override draw(): Markup {
    return html`<div class="part" ${whenDrawn((place) => {
      this.#place = place
      attempt(place, this.refresh)
    })}>${this.#shown}</div>`
  }

  refresh = async (): Promise<void> => {
    const mine = ++this.#turn
    const answer = await this.ask()
    if (mine !== this.#turn || !this.#place) return
    this.#shown = answer
    draw(this.#place, answer)
  }
}

/** `meanwhile` stands there until the first answer has come. */
export const part = (ask: () => Promise<Drawable>, meanwhile?: Drawable): Part => new Part(ask, meanwhile)

/**
 * Figures that take a while to add up, such as sums over all the years. A screen that shows them stands at once, with what
 * was last known of them, and the new ones follow in their place.
 */
export function later<Answer>(ask: () => Promise<Answer>) {
  let asking: Promise<Answer> | undefined
  const figures = {
    known: undefined as Answer | undefined,
    /** Asks once for all the places that want them at the same time. */
    async fetch(): Promise<Answer> {
      asking ??= ask().finally(() => {
        asking = undefined
      })
      figures.known = await asking
      return figures.known
    },
    /** A place that shows them. Until they have ever come, `show` is given nothing. */
    shown: (show: (figures?: Answer) => Drawable): Markup =>
      html`<div class="later">${part(async () => show(await figures.fetch()), show(figures.known))}</div>`,
  }
  return figures
}
