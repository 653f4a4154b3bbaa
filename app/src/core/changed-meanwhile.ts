/** Keeps one person's save from undoing another's, where both have edited the same record at the same time. */

/** What a person has changed comes with this: the same fields as they stood when the form was opened. */
export interface Edited {
  was?: object | null
}

/** Refuses a save, with what the fields hold by now that somebody else has changed. */
export class ChangedMeanwhile extends Error {
  constructor(readonly changed: Record<string, unknown>) {
    super(
      'Somebody else has changed this meanwhile, so nothing was saved. What it is now stands beside each field: save again to put yours in its place.',
    )
  }
}

/** `standing` gives the fields as they stand, in the names and the form that a payload has. */
export function refuseIfChanged(was: Edited['was'], standing: () => object): void {
  if (!was || !Object.keys(was).length) return
  const now = new Map(Object.entries(standing()))
  const changed = Object.entries(was).filter(([name, value]) => now.has(name) && !isSame(value, now.get(name)))
  if (changed.length) throw new ChangedMeanwhile(Object.fromEntries(changed.map(([name]) => [name, now.get(name)])))
}

/** What a form leaves out of a line says nothing about it. */
function isSame(was: unknown, now: unknown): boolean {
  if (Array.isArray(was) && Array.isArray(now)) {
    return was.length === now.length && was.every((each, at) => isSame(each, now[at]))
  }
  if (was instanceof Object && now instanceof Object) {
    return Object.entries(was).every(([name, value]) => isSame(value, (now as Record<string, unknown>)[name]))
  }
  return plain(was) === plain(now)
}

/** A field tidies the blanks of a text, and holds nothing where the books have an empty one. */
const plain = (value: unknown): unknown =>
  (typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : value) || null
