/**
 * What of a company's file works on this computer. The file may come from anybody, so it does not decide by itself who is
 * let into the books, or where something of them is sent: whoever sits here does.
 */
import { shaOfText } from './fingerprint'

/** A key that lets somebody in, or an address that something is sent to. */
export interface Link {
  /** What it is, for the person who is asked. */
  about: string
  /** All that a yes to it means. With anything of this changed, it is another link. */
  terms: readonly (string | null)[]
}

/** The links that were made on this computer, or got a yes here. */
export interface AllowedLinks {
  has(link: Link): boolean
  allow(link: Link): void
  forget(link: Link): void
}

/** What is kept of a link: enough to know it again, and nothing that it could be used by. */
export const digestOf = ({ terms }: Link): string => shaOfText(JSON.stringify(terms))

/** Begins with the digests that are known already, and hands on all of them whenever they have changed. */
export function allowedLinks(known: string[] = [], keep: (digests: string[]) => void = () => {}): AllowedLinks {
  const digests = new Set(known)
  return {
    has: (link) => digests.has(digestOf(link)),
    allow(link) {
      if (digests.has(digestOf(link))) return
      digests.add(digestOf(link))
      keep([...digests])
    },
    forget(link) {
      if (digests.delete(digestOf(link))) keep([...digests])
    },
  }
}
