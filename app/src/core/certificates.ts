/**
 * Decides which certificates of servers are trusted: those that Node knows, and where needed also those of this
 * computer's system.
 */
import { getCACertificates, setDefaultCACertificates } from 'node:tls'

/** What is wrong with a server's certificate, when that made a request fail; undefined for any other failure. */
export function doubtIn(failure: unknown): string | undefined {
  const { code, message, cause } = Object(failure)
  // After a semicolon, Node adds advice for programmers.
  if (/(^|_)CERT(_|$)|LEAF_SIGNATURE/.test(String(code))) return String(message).split(';')[0]
  return cause && doubtIn(cause)
}

/**
 * Makes a request, and repeats it with the system's certificates when the server's was not trusted. A virus scanner
 * that reads mail and web pages shows a certificate of its own, which only the system knows. Loading those takes a
 * moment, so it waits until one is needed.
 */
export async function believing<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  try {
    return await ask()
  } catch (failure) {
    if (!doubtIn(failure) || !believeTheSystem()) throw failure
    return ask()
  }
}

/** Trusts the system's certificates too from now on. False when there are none beyond those that Node knows. */
function believeTheSystem(): boolean {
  const known = getCACertificates()
  const all = new Set([...known, ...getCACertificates('system')])
  if (all.size === new Set(known).size) return false
  setDefaultCACertificates([...all])
  return true
}
