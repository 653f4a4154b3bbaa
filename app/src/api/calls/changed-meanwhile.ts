/** Keeps one person's save from undoing another's, where both have edited the same record at the same time. */

/** A payload with the changes of a form. `was` holds the same fields as they stood when the form was opened. */
export interface Edited {
  was?: object | null
}

/** A payload with the figures that the person has seen, or some of them. In the window it cannot be without them. */
export interface Confirmed<Figures> {
  was?: Seen<Figures>
}
type Seen<Figure> = Figure extends object ? { [Name in keyof Figure]?: Seen<Figure[Name]> } : Figure

export const SHOWN_ANEW =
  'This has changed meanwhile, so nothing was done. You see the present figures now: go on if they are right.'

/** Refuses when the figures that a person confirms are others by now. */
export const refuseIfOutdated = <Figures extends object>({ was }: Confirmed<Figures>, present: Figures): void =>
  refuseIfChanged(
    was,
    () => present,
    () => SHOWN_ANEW,
  )

/** Refuses a save, and tells the present values of the fields that somebody else has changed. */
export class ChangedMeanwhile extends Error {
  constructor(
    readonly changed: Record<string, unknown>,
    sentence = 'Somebody else has changed this meanwhile, so nothing was saved. What it is now stands beside each field: save again to put yours in its place.',
  ) {
    super(sentence)
  }
}

/**
 * Refuses when a field no longer is what it was. `standing` gives the present fields, named and formed as in the
 * payload, or null when the record was deleted. `tell` words the refusal, if it is not about the fields of a form.
 */
export function refuseIfChanged<Present extends object>(
  was: Edited['was'],
  standing: () => Present | null,
  tell?: (present: Present) => string,
): void {
  if (!was || !Object.keys(was).length) return
  const present = standing()
  if (!present) throw new Error('Somebody else has deleted this meanwhile, so nothing was saved.')
  const now = new Map(Object.entries(present))
  const changed = Object.entries(was).filter(([name, value]) => now.has(name) && !isSame(value, now.get(name)))
  if (!changed.length) return
  throw new ChangedMeanwhile(Object.fromEntries(changed.map(([name]) => [name, now.get(name)])), tell?.(present))
}

/** Compares only the fields that the form has sent: it may leave some out of a line. */
function isSame(was: unknown, now: unknown): boolean {
  if (Array.isArray(was) && Array.isArray(now)) {
    return was.length === now.length && was.every((each, at) => isSame(each, now[at]))
  }
  if (was instanceof Object && now instanceof Object) {
    return Object.entries(was).every(([name, value]) => isSame(value, (now as Record<string, unknown>)[name]))
  }
  return plain(was) === plain(now)
}

/** Brings a text to the form in which a form's field gives it back: single blanks, and null for an empty one. */
const plain = (value: unknown): unknown =>
  (typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : value) || null
