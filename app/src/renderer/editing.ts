/**
 * A form that edits sends only what the person has changed, so that it takes back nothing that somebody else has changed
 * meanwhile. Where both have changed the same field, the save is refused, and the other's value stands beside it.
 */
import type { BridgeError } from '../api/bridge'

/** A field or the lines of a form, which can tell what somebody else has put in their place. */
interface Shown {
  tellTheirs(value: unknown): void
}

/** What is sent: all that is typed, less what stands as it did, and how the rest was when the form was opened. */
export type Changes<Payload> = Payload & { was: Partial<Payload> }

/**
 * `asked` gives the payload's fields as they are typed, and `shown` says where in the form each of them is seen. Make it
 * before the person types anything:
 *
 *     const edit = editing(() => read(typed), typed)
 *     …
 *     submit: () => edit.save((changes) => api('classes:rename', { classId: id, ...changes }))
 */
export function editing<Payload extends object>(
  asked: () => Payload,
  shown: object,
  /** What is in the books, where the form proposes something else. */
  was: Record<string, unknown> = ifReadable(asked),
) {
  return {
    async save<Result>(send: (changes: Changes<Payload>) => Promise<Result>): Promise<Result> {
      const typed = asked()
      const changed = Object.entries(typed).filter(
        ([name, value]) => !(name in was) || JSON.stringify(value) !== JSON.stringify(was[name]),
      )
      const before = Object.fromEntries(changed.flatMap(([name]) => (name in was ? [[name, was[name]]] : [])))
      try {
        const result = await send({ ...Object.fromEntries(changed), was: before } as Changes<Payload>)
        // A form that stays open, because something else in it was refused, goes on from what it has saved.
        Object.assign(was, typed)
        return result
      } catch (failure) {
        // Whoever has seen the other's value and saves again knows what they do.
        for (const [name, theirs] of Object.entries((failure as BridgeError).changed ?? {})) {
          was[name] = theirs
          ;(shown as Record<string, Shown | undefined>)[name]?.tellTheirs(theirs)
        }
        throw failure
      }
    },
  }
}

/** A form that opens with something unreadable in it cannot tell how that was. */
function ifReadable(asked: () => object): Record<string, unknown> {
  try {
    return { ...asked() }
  } catch {
    return {}
  }
}
