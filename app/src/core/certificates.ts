/** Whom this program believes when a server shows who it is: those that Node knows, and whoever this computer believes. */
import { getCACertificates, setDefaultCACertificates } from 'node:tls'

/** What is wrong with a server's certificate, by the code of a failure or of what is behind it; else undefined. */
export function doubtIn(failure: unknown): string | undefined {
  const { code, message, cause } = Object(failure)
  // Behind a semicolon, Node advises whoever starts it.
  if (/(^|_)CERT(_|$)|LEAF_SIGNATURE/.test(String(code))) return String(message).split(';')[0]
  return cause && doubtIn(cause)
}

/**
 * Asks a server, and once more where its certificate was doubted and this computer knows others that are to be believed: a
 * virus scanner reads mail and web pages by showing one of its own. To ask the system for them takes a moment, which
 * everybody else is spared.
 */
export async function believing<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  try {
    return await ask()
  } catch (failure) {
    if (!doubtIn(failure) || !believeTheSystem()) throw failure
    return ask()
  }
}

/** Whether that brought any. */
function believeTheSystem(): boolean {
  const known = getCACertificates()
  const all = new Set([...known, ...getCACertificates('system')])
  if (all.size === new Set(known).size) return false
  setDefaultCACertificates([...all])
  return true
}
