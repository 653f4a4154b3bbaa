/** The bakery's accountant, who works in an accountant's copy of the first half year while the bakery goes on. */
import { copyFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Ask, type Bakery, computerOf, FIRST_DAY, YEAR } from './bakery'
import { reported } from './proofs'

export const DIVIDING = '2025-06-30'
const YEAR_END = `${YEAR}-12-31`
/** The folder for files that come by mail. */
const DOWNLOADS = 'Downloads'

type Accountant = ReturnType<typeof computerOf>

/** Creates the accountant's copy, and puts it on the accountant's computer. */
export async function sendToAccountant({ askIn, folder, town }: Bakery, home: string, dividingDate = DIVIDING) {
  await askIn('For the accountant', 'accountant:export', { dividingDate, note: 'As agreed' })
  const accountant = computerOf('ACCOUNTANT', home, town)
  const copy = `accountants-copy-${dividingDate}.orvane`
  copyFileSync(join(folder('For the accountant'), copy), join(accountant.folder(DOWNLOADS), copy))
  return accountant
}

/** Saves the change file, and returns it with the accountant's figures. */
async function sendBack({ ask, askIn, folder, shutDown }: Accountant, dividingDate: string) {
  await askIn('Sent back', 'accountant:changes', { save: true, dividingDate })
  const figures = await reported(ask, FIRST_DAY, dividingDate)
  await shutDown()
  return { figures, changes: join(folder('Sent back'), `accountant-changes-${dividingDate}.json`) }
}

/** Posts the accountant's corrections for the first half year. */
export async function adjust(accountant: Accountant) {
  const { askIn, ask } = accountant
  await askIn(DOWNLOADS, 'company:open')
  const prepaid = [
    { code: '1400', debit: 64_066 },
    { code: '6300', credit: 64_066 },
  ]
  const mistaken = await ask('entries:post', { date: '2025-05-31', memo: 'Insurance paid ahead', lines: prepaid })
  await ask('entries:reverse', { id: mistaken, date: '2025-05-31' })
  await ask('entries:post', { date: DIVIDING, memo: 'Insurance paid ahead', lines: prepaid })
  await correctFuel(ask)
  return sendBack(accountant, DIVIDING)
}

/**
 * The accountant corrects December and closes the year, while the bakery has already started the next one. Returns the
 * figures of both for the year, and the bakery's profit of the new year.
 */
export async function rollWithAccountant(bakery: Bakery, home: string) {
  const { ask } = bakery
  await ask('close:reopen', { through: `${YEAR}-11-30`, reason: 'For the accountant' })
  const accountant = await sendToAccountant(bakery, home, YEAR_END)
  const lines = [
    { code: '1000', debit: 4_200 },
    { code: '4000', credit: 4_200 },
  ]
  await ask('entries:post', { date: `${YEAR + 1}-01-02`, memo: 'The first cake of the year', lines })

  await accountant.askIn(DOWNLOADS, 'company:open').catch(() => null)
  const copy = (await accountant.ask('company:arrived')).find(({ dividingDate }) => dividingDate === YEAR_END)
  await accountant.ask('company:open', { copy: copy?.token })
  const owed = [
    { code: '6990', debit: 31_500 },
    { code: '1000', credit: 31_500 },
  ]
  await accountant.ask('entries:post', { date: YEAR_END, memo: 'Power, December', lines: owed })
  await accountant.ask('close:do', { through: YEAR_END })
  await accountant.ask('close:year', { year: YEAR })
  const { figures, changes } = await sendBack(accountant, YEAR_END)

  const ofYear = await takeChanges(bakery, changes, YEAR_END)
  const { netIncome } = await ask('reports:income', { from: `${YEAR + 1}-01-01`, to: `${YEAR + 1}-12-31` })
  const { alreadyClosed, isOutdated } = await ask('close:yearStatus', { year: YEAR })
  return { figures, ofYear, begun: { netIncome, alreadyClosed, isOutdated } }
}

/** Corrects an entry for fuel that the owner used privately. */
async function correctFuel(ask: Ask): Promise<void> {
  const entries = await ask('entries:list', { to: DIVIDING, limit: -1 })
  const id = entries.find(({ memo }) => memo === 'FUEL STATION 12')?.id ?? 0
  const lines = (await ask('entries:get', { id }))?.lines.map(({ code, debit_cents: debit, credit_cents: credit }) => ({
    code: code === '6950' ? '3100' : code,
    debit,
    credit,
  }))
  await ask('entries:correct', { id, date: DIVIDING, lines: lines ?? [] })
}

/** Imports the accountant's changes, and returns the bakery's figures after that. */
export async function takeChanges({ ask }: Bakery, changes: string, dividingDate = DIVIDING) {
  await ask('accountant:import', { payload: JSON.parse(readFileSync(changes, 'utf8')) })
  return reported(ask, FIRST_DAY, dividingDate)
}
