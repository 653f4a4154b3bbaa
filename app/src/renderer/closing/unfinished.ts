/** Lists what is unfinished in a period, each item with a button that leads to it. */
import { button, type Drawable, finding, html, leadsTo, type Markup, type Offer, type ScreenKey } from '../frame'

interface Item {
  what: Drawable
  /** What the button says. */
  label: string
  open: Offer
}

export const SHOWN_MAX = 8

/** `more` is the number of items that are not listed. */
export const unfinishedList = (items: Item[], more = 0): Markup => html`<ul class="unfinished">
    ${items.map(({ what, label, open }) => html`<li>${what} ${button(label, open, 'sm')}</li>`)}
    ${more > 0 && html`<li>and ${more} more</li>`}
  </ul>`

/** A warning that does not prevent closing, with items that are all finished on one screen. */
export function warning(label: string, screen: ScreenKey, items: Drawable[]): Markup {
  const shown = items.slice(0, SHOWN_MAX).map((what) => ({ what, label: `open ${screen}`, open: leadsTo(screen) }))
  return finding('medium', label, unfinishedList(shown, items.length - shown.length))
}
