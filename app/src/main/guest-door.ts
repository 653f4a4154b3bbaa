/** The engine as other computers of the office reach it: with their own sign-ins, and without what is this computer's. */
import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as wait } from 'node:timers/promises'
import type { Api, Envelope } from '../api'
import type { Host } from '../core/host'
import { needsThisComputer } from './remote-calls'

const SIGN_INS_WAITING_MAX = 10
const PAUSE_AFTER_REFUSAL_MS = 1000
const ONLY_HERE = 'That can only be done on the hosting computer.'

/** Holds while the call of another computer runs. */
const guestCall = new AsyncLocalStorage<true>()

export interface GuestCall {
  name: string
  payload?: object | null
  token?: string | null
  /** The folder of the company that the caller's window shows, once it knows. */
  company?: string | null
}

/** `caller` is the address of the computer that asks. */
export type GuestDoor = (caller: string, call: GuestCall) => Promise<Envelope>

export function guestDoor(api: Pick<Api, 'handle' | 'companyDir'>): GuestDoor {
  const inLine = signInLine()
  return async (caller, { name, payload, token, company }) => {
    if (company && company !== api.companyDir && name !== 'company:current') {
      return refusal('The hosting computer has opened another company. Choose Reload in the View menu to work in it.')
    }
    // Whoever adds the first person to books owns them from then on, and nobody else gets in.
    const isFirstPerson = name === 'users:create' && !(await isShared(api))
    if (needsThisComputer(name) || isFirstPerson) return refusal(ONLY_HERE)
    const run = () => guestCall.run(true, () => api.handle(name, payload, token))
    return name === 'users:signIn' ? inLine(caller, run) : run()
  }
}

/** The machine's services, of which a guest's call opens nothing on this computer's screen. */
export function guardScreen(host: Host): Host {
  const asked =
    <Question, Answer>(ask: (question: Question) => Promise<Answer>) =>
    async (question: Question) => {
      if (guestCall.getStore()) throw new Error(ONLY_HERE)
      return ask(question)
    }
  const shown = (show: (path: string) => void) => (path: string) => {
    if (!guestCall.getStore()) show(path)
  }
  return {
    ...host,
    chooseFolder: asked(host.chooseFolder),
    chooseFiles: asked(host.chooseFiles),
    openExternal: host.openExternal && asked(host.openExternal),
    reveal: shown(host.reveal),
    showInFolder: shown(host.showInFolder),
  }
}

export const refusal = (error: string): Envelope => ({ ok: false, error })

async function isShared({ handle }: Pick<Api, 'handle'>): Promise<boolean> {
  const reply = await handle('users:needed')
  return reply.ok && (reply.data as { shared: boolean }).shared
}

/**
 * Lets each computer try one sign-in after another, and makes it wait when one was refused: checking a password keeps
 * this computer busy, and nobody shall find one out by trying thousands.
 */
function signInLine() {
  const lines = new Map<string, { length: number; last: Promise<unknown> }>()
  return async (caller: string, signIn: () => Promise<Envelope>): Promise<Envelope> => {
    const line = lines.get(caller) ?? { length: 0, last: Promise.resolve() }
    if (line.length === SIGN_INS_WAITING_MAX) return refusal('Too many sign-ins at once. Try again in a moment.')
    lines.set(caller, line)
    line.length++
    const turn = line.last.then(async () => {
      const reply = await signIn()
      if (!reply.ok) await wait(PAUSE_AFTER_REFUSAL_MS)
      return reply
    })
    line.last = turn
    const reply = await turn
    line.length--
    if (line.length === 0) lines.delete(caller)
    return reply
  }
}
