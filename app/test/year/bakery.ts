/** Harbour Bakery, the business whose year the tests go through. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Answer, OperationName, Payload } from '../../src/api'
import { addDays, monthEnd } from '../../src/core/dates'
import type { Books } from '../../src/core/ledger/books'
import { type Chance, chance } from '../chance'
import { SECRETS } from '../host'
import { startComputer } from '../main/computer'
import { askingIn } from './chart'
import type { Town } from './town'

export const YEAR = 2025
export const FIRST_DAY = '2025-01-01'
/** The last day of each month. */
export const MONTH_ENDS = Array.from(
  { length: 12 },
  (_, month) => monthEnd(`${YEAR}-${String(month + 1).padStart(2, '0')}`) as string,
)

export const daysAfter = (day: string, days: number): string => addDays(day, days)

/** Runs an operation, with the same types as in the window. */
export type Ask = <Name extends OperationName>(name: Name, payload?: Payload<Name>) => Promise<Answer<Name>>

export type Bakery = Awaited<ReturnType<typeof openBakery>>

/** A computer with the program. Everything that is chosen or saved on it is in a folder of its own. */
export function computerOf(name: string, home: string, town: Pick<Town, 'fetch' | 'chart'>, canKeepSecrets = true) {
  const chosen = { folder: home, file: '' }
  const folder = (called: string) => {
    mkdirSync(join(home, called), { recursive: true })
    return join(home, called)
  }
  const computer = startComputer(name, {
    chooseFolder: async () => chosen.folder,
    chooseFiles: async () => [chosen.file],
    fetch: town.fetch,
    serviceCredential: 'Sesame',
    secrets: canKeepSecrets ? SECRETS : undefined,
  })
  const ask = askingIn(town.chart, computer.ask as Ask)
  return {
    ...computer,
    folder,
    ask,
    /** Runs an operation that asks for a folder, and chooses this one. */
    askIn: <Name extends OperationName>(called: string, name: Name, payload?: Payload<Name>) => {
      chosen.folder = folder(called)
      return ask(name, payload)
    },
    /** Runs an operation that asks for a file, and chooses this one. */
    askWith: <Name extends OperationName>(path: string, name: Name, payload?: Payload<Name>) => {
      chosen.file = path
      return ask(name, payload)
    },
    books: () => computer.api.db as Books,
  }
}

const OWNER = { username: 'marta', password: 'Nine slow herons' }

/** Adds an owner to the books, so that everybody has to sign in. */
export async function shareBooks({ ask }: Pick<Bakery, 'ask'>): Promise<void> {
  await ask('users:create', OWNER)
  await signIn(ask)
}

export const signIn = (ask: Ask) => ask('users:signIn', OWNER)

/** Creates the bakery's company. With size 1, a year has some 20,000 documents. */
export async function openBakery(home: string, town: Town, { seed, size }: { seed: number; size: number }) {
  const computer = computerOf('COUNTER', home, town)
  await computer.askIn('Harbour Bakery', 'company:new')
  const by = chance(seed)
  const diary = new Map<string, ((day: string) => Promise<unknown>)[]>()
  return {
    ...computer,
    town,
    by,
    size,
    /** How many times something happens today, if it happens `perDay` times on average at size 1. */
    times: (perDay: number) => timesToday(by, perDay * size),
    /** Plans something for a later day. If that is after the year, it never happens. */
    on(day: string, deed: (day: string) => Promise<unknown>) {
      const deeds = diary.get(day)
      if (deeds) deeds.push(deed)
      else diary.set(day, [deed])
    },
    /** Does what was planned for a day, including what is added to it meanwhile. */
    async keepDiary(day: string) {
      for (const deed of diary.get(day) ?? []) await deed(day)
    },
  }
}

function timesToday(by: Chance, often: number): number {
  const whole = Math.floor(often)
  return whole + (by.below(1000) < (often - whole) * 1000 ? 1 : 0)
}
