/**
 * Keeps what a company's file may do on this computer. The file may come from anybody, so whatever in it lets others into
 * the books, or leads out of them, works only once it was made or allowed here.
 */
import { shaOfText } from './fingerprint'

/** A way in or out that the books name: a key, a session, a page to pay on, or an address to which data is sent. */
export interface Passage {
  /** Describes the passage to the person who is asked. */
  about: string
  /** Everything that allowing it covers. If any of this changes, it is a new passage and has to be allowed again. */
  terms: readonly (string | null)[]
}

/** The passages that were made or allowed on this computer. */
export interface AllowedHere {
  has(passage: Passage): boolean
  allow(passage: Passage): void
  forget(passages: Passage[]): void
  /** Whether this computer can store them, so that they are still allowed when the program starts again. */
  areKept(): boolean
}

/** The hash by which an allowed passage is remembered. Nobody could use the passage with it. */
export const digestOf = ({ terms }: Passage): string => shaOfText(JSON.stringify(terms))

/**
 * Starts with the digests that are known already. Each time they change, `keep` is given all of them, and tells whether
 * it could store them.
 */
export function allowedHere(known: string[] = [], keep: (digests: string[]) => boolean = () => true): AllowedHere {
  const digests = new Set(known)
  return {
    has: (passage) => digests.has(digestOf(passage)),
    allow(passage) {
      if (digests.has(digestOf(passage))) return
      digests.add(digestOf(passage))
      keep([...digests])
    },
    forget(passages) {
      if (passages.filter((passage) => digests.delete(digestOf(passage))).length) keep([...digests])
    },
    areKept: () => keep([...digests]),
  }
}
