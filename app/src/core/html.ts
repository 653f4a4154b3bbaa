/** Markup that escapes itself, for the pages that are printed: text from the books can never become markup. */

/** A class of its own, so that no record can pass for markup. */
export class Markup {
  constructor(readonly text: string) {}
}

type Drawable = Markup | string | number | false | null | undefined | readonly Drawable[]

/** Escapes every value put into it, unless it is markup. Null, undefined and false draw nothing. */
export const html = (texts: TemplateStringsArray, ...values: Drawable[]): Markup =>
  new Markup(String.raw({ raw: texts }, ...values.map(drawn)))

function drawn(value: Drawable): string {
  if (value instanceof Markup) return value.text
  if (Array.isArray(value)) return value.map(drawn).join('')
  return value === false ? '' : String(value ?? '').replace(/[&<>"]/g, (character) => ENTITIES[character] ?? '')
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
