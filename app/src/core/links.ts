/**
 * Keeps which links of a company's file are allowed on this computer. The file may come from anybody, so whatever in it
 * lets others into the books, or leads out of them, works only once it was made or allowed here.
 */
import { shaOfText } from './fingerprint'

/** A way in or out that the books name: a key, a session, a page to pay on, or an address to which data is sent. */
export interface Link {
  /** Describes the link to the person who is asked. */
  about: string
  /** Everything that allowing it covers. If any of this changes, it is a new link and has to be allowed again. */
  terms: readonly (string | null)[]
}

/** The links that were made or allowed on this computer. */
export interface AllowedLinks {
  has(link: Link): boolean
  allow(link: Link): void
  forget(links: Link[]): void
  /** Whether this computer can store them, so that they are still allowed when the program starts again. */
  areKept(): boolean
}

/** The hash by which an allowed link is remembered. Nobody could use the link with it. */
export const digestOf = ({ terms }: Link): string => shaOfText(JSON.stringify(terms))

/**
 * Starts with the digests that are known already. Each time they change, `keep` is given all of them, and tells whether
 * it could store them.
 */
export function allowedLinks(known: string[] = [], keep: (digests: string[]) => boolean = () => true): AllowedLinks {
  const digests = new Set(known)
  return {
    has: (link) => digests.has(digestOf(link)),
    allow(link) {
      if (digests.has(digestOf(link))) return
      digests.add(digestOf(link))
      keep([...digests])
    },
    forget(links) {
      if (links.filter((link) => digests.delete(digestOf(link))).length) keep([...digests])
    },
    areKept: () => keep([...digests]),
  }
}
