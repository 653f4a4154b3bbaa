/**
 * Saves only the fields that the person has changed, so that nobody's changes to other fields are undone. If two people
 * have changed the same field, the save is refused, and the other person's value appears beside the field.
 */
import type { BridgeError } from '../../../api/calls/bridge'

/** A field, or lines, that can show another person's value. */
interface Shown {
  tellTheirs(value: unknown): void
}

/** The changed fields, and in `was` the values that they had when the form was opened. */
export type Changes<Payload> = Payload & { was: Partial<Payload> }

/**
 * Makes the function that saves a form. `asked` returns the payload with the typed values, and `shown` has the form's
 * field for each of them. Call it before the person types anything:
 *
 *     const edit = editing(() => read(typed), typed)
 *     …
 *     submit: () => edit.save((changes) => api('classes:rename', { classId: id, ...changes }))
 */
export function editing<Payload extends object>(
  asked: () => Payload,
  shown: object,
  /** The values in the books, if the form starts with different ones. */
  was: Record<string, unknown> = ifReadable(asked),
) {
  const changesIn = (typed: object) =>
    Object.entries(typed).filter(
      ([name, value]) => !(name in was) || JSON.stringify(value) !== JSON.stringify(was[name]),
    )
  return {
    /** Whether there is anything to save. A form that runs several operations asks this before each. */
    get isChanged(): boolean {
      return changesIn(asked()).length > 0
    },

    async save<Result>(send: (changes: Changes<Payload>) => Promise<Result>): Promise<Result> {
      const typed = asked()
      const changed = changesIn(typed)
      const before = Object.fromEntries(changed.flatMap(([name]) => (name in was ? [[name, was[name]]] : [])))
      try {
        const result = await send({ ...Object.fromEntries(changed), was: before } as Changes<Payload>)
        // If another part of the form fails and it stays open, the next save compares with what is saved now.
        Object.assign(was, typed)
        return result
      } catch (failure) {
        // The person has now seen the other value, so saving again may overwrite it.
        for (const [name, theirs] of Object.entries((failure as BridgeError).changed ?? {})) {
          was[name] = theirs
          ;(shown as Record<string, Shown | undefined>)[name]?.tellTheirs(theirs)
        }
        throw failure
      }
    },
  }
}

/** The values at the start; empty when a field holds something unreadable from the beginning. */
function ifReadable(asked: () => object): Record<string, unknown> {
  try {
    return { ...asked() }
  } catch {
    return {}
  }
}
