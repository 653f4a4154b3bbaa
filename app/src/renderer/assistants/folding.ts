/** Sections that can be folded. */
import { type Drawable, html, type Markup, whenDrawn } from '../frame'

/** Makes the function that draws a section. It stays open or folded when it is drawn again. */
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
