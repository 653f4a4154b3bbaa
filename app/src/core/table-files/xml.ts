/** The XML of a workbook: it is read one tag after the other, and written with every text escaped. */
import { typedPartOf } from '../input'

export interface Tag {
  /** Without the prefix that some programs put before every name. */
  name: string
  attributes: Map<string, string>
  /** What follows up to the next tag; empty behind an element that is a single tag. */
  text: string
}

/** No tag is looked for beyond the next "<", so a text, however broken, takes no longer than its length. */
const TAG = /<(?:[^\s<>/:]+:)?([^\s<>/:]+)(?=[\s/>])([^<>"']*(?:(?:"[^"<]*"|'[^'<]*')[^<>"']*)*)>([^<]*)/g
const ATTRIBUTE = /\s(?:[^\s:=]+:)?([^\s:=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g

/** Every tag that begins an element, but for the text below an "rPh": it only tells how to pronounce the one before. */
export function* openingTags(xml: string): Generator<Tag> {
  let last = ''
  for (const [, name = '', inside = '', text = ''] of xml.matchAll(TAG)) {
    if (last !== 'rPh') yield { name, attributes: attributesIn(inside), text: inside.endsWith('/') ? '' : unesc(text) }
    last = name
  }
}

function attributesIn(inside: string): Map<string, string> {
  const attributes = new Map<string, string>()
  if (!inside) return attributes
  // A call of `matchAll` for every cell would take longer than all the rest.
  for (let found = ATTRIBUTE.exec(inside); found; found = ATTRIBUTE.exec(inside)) {
    const [, name = '', value, quotedOtherwise = ''] = found
    attributes.set(name, unesc(value ?? quotedOtherwise))
  }
  return attributes
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const ESCAPED = /&(?:#x([\da-f]{1,6})|#(\d{1,7})|(amp|lt|gt|quot|apos));|_x([\da-f]{4})_/gi

/** Text as it was before it was escaped. Workbooks write what XML cannot hold in a way of their own, "_x000D_". */
function unesc(text: string): string {
  if (!/&|_x/.test(text)) return text
  return text.replace(ESCAPED, (escaped, hex, decimal, entity, own) => {
    if (entity) return ENTITIES[entity] ?? escaped
    const code = decimal ? Number(decimal) : Number.parseInt(hex ?? own, 16)
    return code <= 0x10ffff ? String.fromCodePoint(code) : escaped
  })
}

const NAMES = Object.fromEntries(Object.entries(ENTITIES).map(([name, character]) => [character, `&${name};`]))

/** A text as it can stand in a tag or between two, without what XML cannot hold. */
export const esc = (text: string): string =>
  typedPartOf(text).replace(/[&<>"'\uFFFE\uFFFF]/g, (character) => NAMES[character] ?? '')
