/** How a computer works in the books of another one that hosts. */
import type { Api, Envelope } from '../api'
import { urlOf } from './lan'

export const CALL_PATH = '/orvane/call'

/** What belongs to the computer that somebody sits at. */
const OF_THIS_COMPUTER = [
  // Its own settings, and what is on its own screen.
  /^app:/,
  /^company:(new|open|reveal)$/,
  /^docs:(attach|open)$/,
  // The files on its disk. Some of these also carry a passphrase, which would cross the network for all to read.
  /^company:backup$/,
  /^accountant:(export|changes|inspect|review|import)$/,
  /^payroll:import/,
  /^(qb|iif|backup|cloud|drive):(?!.*\b(available|history|status|list)$)/,
]

export const needsThisComputer = (operation: string): boolean => OF_THIS_COMPUTER.some((those) => those.test(operation))

/** The failures that come before anything was sent. */
const NOT_REACHED = /^(ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|EHOSTDOWN|ENOTFOUND|EAI_AGAIN|UND_ERR_CONNECT_TIMEOUT)$/

interface Way {
  address: string
  /** The folder of the company that the window shows. Should the host open another one, it gets none of the calls. */
  company?: string
}

/** Sends operations to the computer that hosts at an address, and gives that engine's own replies. */
export function remoteHandle({ address, company }: Way): Api['handle'] {
  return async (name, payload, token) => {
    try {
      const reply = await fetch(urlOf(address, CALL_PATH), {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify({ name, payload, token, company }),
        redirect: 'error',
      })
      const envelope: Envelope = await reply.json()
      if (typeof envelope?.ok === 'boolean') return envelope
    } catch (error) {
      const { code } = Object((error as Error).cause) as NodeJS.ErrnoException
      if (NOT_REACHED.test(code ?? '')) {
        return { ok: false, error: `${address} cannot be reached. Check that Orvane is open there and hosting.` }
      }
    }
    return {
      ok: false,
      error: `The connection to ${address} broke before it answered. Check whether your last change is there before you make it again.`,
    }
  }
}
