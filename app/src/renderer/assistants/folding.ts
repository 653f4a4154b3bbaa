/** Sections that are open only while somebody wants them. */
import { type Drawable, html, type Markup, whenDrawn } from '../frame'

/** Gives what draws one section. Drawn anew, it is open if it was. */
export function folding(): (title: string, body: Drawable) => Markup {
  let isOpen = false
  const remember = whenDrawn<HTMLDetailsElement>((section) =>
    section.addEventListener('toggle', () => {
      isOpen = section.open
    }),
  )
  return (title, body) =>
    html`<details class="folded" ${isOpen && 'open'} ${remember}><summary>${title}</summary>${body}</details>`
}
