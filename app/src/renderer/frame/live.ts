/** Parts of the page that update by themselves: while the person types, or when the books have answered. */
import { type Drawable, html, type Markup, Piece } from '../../core/html'
import { draw, whenDrawn } from './dom'
import { attempt } from './press'

const followers = new Map<HTMLElement, () => void>()

/** Shows something that depends on what is typed. It is updated with every key. */
export const live = (reckon: () => Drawable): Markup =>
  html`<span class="live" ${whenTyped((place) => {
    const markup = html`${reckon()}`
    if (shown.get(place) !== markup.text) draw(place, markup)
    shown.set(place, markup.text)
  })}></span>`

const shown = new WeakMap<HTMLElement, string>()

/**
 * Runs an action with an element when that is drawn, and again after every change in a field. It is written inside the
 * element's tag.
 */
export const whenTyped = (action: (element: HTMLElement) => void): Markup =>
  whenDrawn((element) => followWith(element, () => action(element)))

/** Runs an action now, and after every change in a field while the element is in the page. */
export function followWith(element: HTMLElement, action: () => void): void {
  followers.set(element, action)
  action()
}

/** Updates everything that depends on typed values. Code that changes a field itself has to call this. */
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
 * A part of the page that loads its own content each time it is drawn. The old content stays until the new one has
 * arrived. If it is loaded several times at once, only the latest answer is shown. Until then, a button inside it still
 * acts on what an earlier drawing knew, so its action has to ask for what may have changed.
 */
class Part extends Piece {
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

/** `meanwhile` is shown until the first answer has arrived. */
export const part = (ask: () => Promise<Drawable>, meanwhile?: Drawable): Part => new Part(ask, meanwhile)

/**
 * Draws what is below the window's edge as soon as the page has nothing else to do. `meanwhile` has its first part. The
 * benchmark knows by the class that nobody waits for this place.
 */
export const outOfSight = (draw: () => Drawable | Promise<Drawable>, meanwhile?: Drawable): Markup =>
  html`<div class="later">${part(async () => {
    await idle()
    return draw()
  }, meanwhile)}</div>`

/** Resolves when the page has been drawn as it is now, and has nothing else to do. */
const idle = () => new Promise((resolve) => requestAnimationFrame(() => requestIdleCallback(resolve)))

/**
 * Figures that take long to work out, such as sums over all years. The screen appears at once with the last known
 * figures, and they are replaced when the new ones arrive.
 */
export function later<Answer>(ask: () => Promise<Answer>) {
  let asking: Promise<Answer> | undefined
  const figures = {
    known: undefined as Answer | undefined,
    /** Loads the figures, once for all places that are drawn together. A later drawing asks anew. */
    async fetch(): Promise<Answer> {
      if (!asking) {
        asking = ask()
        queueMicrotask(() => {
          asking = undefined
        })
      }
      figures.known = await asking
      return figures.known
    },
    /**
     * A place that shows the figures. `show` gets undefined until they were loaded for the first time. Nobody waits for
     * this place either.
     */
    shown: (show: (figures?: Answer) => Drawable): Markup =>
      html`<div class="later">${part(async () => show(await figures.fetch()), show(figures.known))}</div>`,
  }
  return figures
}
