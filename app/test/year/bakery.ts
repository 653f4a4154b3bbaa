/** Harbour Bakery, whose year is lived through: its computer, its people and its diary. */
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

export const daysAfter = (day: string, days: number): string => addDays(day, days) as string

/** Asks for an operation as the window does, with the types that it has there. */
export type Ask = <Name extends OperationName>(name: Name, payload?: Payload<Name>) => Promise<Answer<Name>>

export type Bakery = Awaited<ReturnType<typeof openBakery>>

/** A computer with the program on it, in a folder of its own for everything that is chosen or brought on it. */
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
    /** Asks for an operation that lets a person choose a folder, and chooses this one. */
    askIn: <Name extends OperationName>(called: string, name: Name, payload?: Payload<Name>) => {
      chosen.folder = folder(called)
      return ask(name, payload)
    },
    /** The same for a file. */
    askWith: <Name extends OperationName>(path: string, name: Name, payload?: Payload<Name>) => {
      chosen.file = path
      return ask(name, payload)
    },
    books: () => computer.api.db as Books,
  }
}

const OWNER = { username: 'marta', password: 'Nine slow herons' }

/** The books have an owner from now on, who signs in wherever they are opened. */
export async function shareBooks({ ask }: Pick<Bakery, 'ask'>): Promise<void> {
  await ask('users:create', OWNER)
  await signIn(ask)
}

export const signIn = (ask: Ask) => ask('users:signIn', OWNER)

/** Opens the bakery's new books. Trade of size 1 makes some 20,000 documents in a year. */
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
    /** How often something happens today that happens so often on a day of the whole bakery. */
    times: (perDay: number) => timesToday(by, perDay * size),
    /** Puts something in the diary. What lies beyond the year never happens. */
    on(day: string, deed: (day: string) => Promise<unknown>) {
      const deeds = diary.get(day)
      if (deeds) deeds.push(deed)
      else diary.set(day, [deed])
    },
    /** Does what the diary has for a day, also what only now comes to it. */
    async keepDiary(day: string) {
      for (const deed of diary.get(day) ?? []) await deed(day)
    },
  }
}

function timesToday(by: Chance, often: number): number {
  const whole = Math.floor(often)
  return whole + (by.below(1000) < (often - whole) * 1000 ? 1 : 0)
}
