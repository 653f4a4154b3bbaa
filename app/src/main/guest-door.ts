/** The engine as other computers of the office reach it: with their own sign-ins, and without what is this computer's. */
import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as wait } from 'node:timers/promises'
import type { Api, Envelope } from '../api'
import { askedBy, outsider } from '../api/outsiders'
import { needsThisComputer } from '../core/access/own-computer'
import { needs } from '../core/access/permissions'
import type { FilesQuestion, Host } from '../core/host'
import type { Books } from '../core/ledger/books'
import type { BroughtFiles, Shown } from './crossing-files'

const SIGN_INS_MAX = 10
const SIGN_INS_OF_ONE_MAX = 3
const PAUSE_AFTER_REFUSAL_MS = 1000
const ONLY_HERE = 'That can only be done on the hosting computer.'
const IN_THE_WINDOW = 'That needs somebody at the window of Orvane.'

/** What a call of another computer has to do with files, while it runs. */
interface Files {
  /** The files that the person there has chosen for it, once they were asked. */
  chosen?: string[]
  /** What they are to choose. */
  wanted?: FilesQuestion
  /** What it has made or opened for them. */
  shown: Shown[]
  /** The page that they are to see in their own browser. */
  page?: string
}

const guestCall = new AsyncLocalStorage<Files>()

export interface GuestCall {
  name: string
  payload?: object | null
  /** The folder of the company that the caller's window shows, once it knows. */
  company?: string | null
  /** Stays the same when the caller asks again because the answer was lost on the way. */
  mark?: string
  /** Until when the caller waits, by this computer's clock. */
  until?: number
  /** The files that were chosen for it, as `BroughtFiles` knows them. */
  files?: string[]
}

/** The engine's answer, with what goes with it. */
export type GuestReply = Envelope & {
  shown?: Shown[]
  page?: string
  /** The call comes again with what the person has chosen. */
  wanted?: FilesQuestion
}

/** The computer that asks, by its address, and the session of whoever sits there. */
export interface Caller {
  address: string
  token?: string
}

export type GuestDoor = (caller: Caller, call: GuestCall) => Promise<GuestReply>

/** Lets guests into the company in a folder, and into no other that is opened after it. */
export function guestDoor(
  api: Pick<Api, 'handle' | 'db' | 'companyDir'>,
  hosted: string | null,
  brought?: BroughtFiles,
): GuestDoor {
  const inLine = signInLine()
  return async ({ address, token }, { name, payload, company, mark, until, files }) => {
    if (api.companyDir && api.companyDir !== hosted) {
      return refusal('The hosting computer has opened another company, and shares it with nobody.')
    }
    if (company && company !== hosted && name !== 'company:current') {
      return refusal('The hosting computer has opened another company. Choose Reload in the View menu to work in it.')
    }
    // Whoever adds the first person to books owns them from then on, and nobody else gets in.
    const isFirstPerson = name === 'users:create' && !(await isShared(api))
    if (needsThisComputer(name) || isFirstPerson) return refusal(ONLY_HERE)
    const run = async () => {
      // This computer may have been asleep, and whoever gave up may have done it again by now.
      if (until && Date.now() > until) return refusal('That came too late, so nothing was done.')
      return withFiles(files && brought?.pathsOf(files), () => api.handle(name, payload, token))
    }
    const begin = () => (name === 'users:signIn' ? inLine(address, run) : run())
    const changes = needs(name)?.endsWith('.read') === false
    return mark && api.db && changes ? doneOnce(api.db, mark, begin) : begin()
  }
}

/** Runs a call of another computer. What it makes or opens goes there, and what it needs is chosen there. */
async function withFiles(chosen: string[] | undefined, call: () => Promise<Envelope>): Promise<GuestReply> {
  const files: Files = { chosen, shown: [] }
  const reply = await askedBy('guest', () => guestCall.run(files, call))
  return { ...reply, ...(reply.ok ? { shown: files.shown, page: files.page } : { wanted: files.wanted }) }
}

/** The machine's services, of which the call of another computer or of a key opens nothing on this computer's screen. */
export function guardScreen(host: Host): Host {
  const asked =
    <Question, Answer>(ask: (question: Question) => Promise<Answer>) =>
    async (question: Question) => {
      if (outsider()) throw new Error(outsider() === 'key' ? IN_THE_WINDOW : ONLY_HERE)
      return ask(question)
    }
  const shown = (show: (path: string) => void, isOpened: boolean) => (path: string) => {
    const files = guestCall.getStore()
    if (files) files.shown.push({ path, isOpened })
    else if (!outsider()) show(path)
  }
  const { openExternal } = host
  return {
    ...host,
    chooseFolder: asked(host.chooseFolder),
    async chooseFiles(question) {
      const files = guestCall.getStore()
      if (!files) return asked(host.chooseFiles)(question)
      if (files.chosen) return files.chosen.length ? files.chosen : null
      files.wanted = question
      throw new Error('A file has to be chosen first.')
    },
    openExternal:
      openExternal &&
      (async (address) => {
        const files = guestCall.getStore()
        if (files) files.page = address
        else await asked(openExternal)(address)
      }),
    reveal: shown(host.reveal, true),
    showInFolder: shown(host.showInFolder, false),
    made: shown(() => {}, false),
  }
}

export const refusal = (error: string): Envelope => ({ ok: false, error })

/** Whether somebody may work in the books: nobody has to sign in, or this one has. */
export async function isKnown(api: Pick<Api, 'handle'>, token?: string): Promise<boolean> {
  if (!(await isShared(api))) return true
  const reply = await api.handle('users:whoAmI', { token })
  return reply.ok && reply.data !== null
}

async function isShared({ handle }: Pick<Api, 'handle'>): Promise<boolean> {
  const reply = await handle('users:needed')
  return reply.ok && (reply.data as { shared: boolean }).shared
}

/** What was done for others in the books that are open, by the marks of their calls. */
const done = new WeakMap<Books, Map<string, Promise<GuestReply>>>()
/** More than an office does in a month. */
const REMEMBERED_MAX = 50_000

/**
 * Does a call once, however often it comes: whoever lost the answer may ask for it much later. What was refused is not
 * remembered, since it may be allowed by then.
 */
function doneOnce(books: Books, mark: string, begin: () => Promise<GuestReply>): Promise<GuestReply> {
  const answers = done.get(books) ?? new Map<string, Promise<GuestReply>>()
  done.set(books, answers)
  const known = answers.get(mark)
  if (known) return known
  const answer = begin()
  answers.set(mark, answer)
  answer.then(({ ok }) => ok || answers.delete(mark))
  const [oldest = mark] = answers.keys()
  if (answers.size > REMEMBERED_MAX) answers.delete(oldest)
  return answer
}

/**
 * Lets one sign-in after another be checked, whoever asks, and makes a computer wait when one of its own was refused:
 * checking a password takes this computer's time and memory, and nobody shall find one out by trying thousands.
 */
function signInLine() {
  const lines = new Map<string, { length: number; last: Promise<unknown> }>()
  let length = 0
  let checking: Promise<unknown> = Promise.resolve()
  return async (caller: string, signIn: () => Promise<GuestReply>): Promise<GuestReply> => {
    const line = lines.get(caller) ?? { length: 0, last: Promise.resolve() }
    if (length === SIGN_INS_MAX || line.length === SIGN_INS_OF_ONE_MAX) {
      return refusal('Too many sign-ins at once. Try again in a moment.')
    }
    lines.set(caller, line)
    line.length++
    length++
    const turn = line.last.then(async () => {
      const check = checking.then(signIn)
      checking = check
      const reply = await check
      length--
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
