/**
 * Markup that escapes itself. Everything the window draws and the printer prints is written with the template `html`,
 * which escapes every value put into it unless the value is markup made by `html` itself, so text from the books can
 * never become markup.
 */

/** A class of its own, so that no record that came from outside can pass for markup. */
export class Markup {
  constructor(readonly text: string) {}
}

/**
 * What may stand in a template. Null, undefined and false draw nothing; a list draws its members one after another.
 * `true` is left out on purpose: write `${open && 'checked'}` for a bare attribute, `${String(open)}` for a word.
 */
export type Drawable = Markup | string | number | false | null | undefined | readonly Drawable[]

export function html(texts: TemplateStringsArray, ...values: Drawable[]): Markup {
  let markup = texts[0] ?? ''
  for (const [at, value] of values.entries()) markup += drawn(value) + texts[at + 1]
  return new Markup(markup)
}

function drawn(value: Drawable): string {
  if (value instanceof Markup) return value.text
  if (Array.isArray(value)) return value.map(drawn).join('')
  return value === false ? '' : esc(value)
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** Any value as text that is safe inside markup and inside quoted attributes. */
export function esc(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, (character) => ENTITIES[character] ?? '')
}
