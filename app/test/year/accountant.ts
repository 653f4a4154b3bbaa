/** The accountant has the first half of the year on a computer of their own, while the bakery goes on with the second. */
import { copyFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Ask, type Bakery, computerOf, FIRST_DAY } from './bakery'
import { reported } from './proofs'

export const DIVIDING = '2025-06-30'
const COPY = `accountants-copy-${DIVIDING}.orvane`

/** Cuts the copy, which closes the half year, and hands it over. */
export async function sendToAccountant({ askIn, folder, town }: Bakery, home: string) {
  await askIn('For the accountant', 'accountant:export', { dividingDate: DIVIDING, note: 'Half year' })
  const accountant = computerOf('ACCOUNTANT', home, town)
  copyFileSync(join(folder('For the accountant'), COPY), join(accountant.folder('Harbour Bakery'), COPY))
  return accountant
}

/** What the accountant puts right. Gives their figures for the half year, and the file that they send back. */
export async function adjust({ askIn, ask, folder, shutDown }: Awaited<ReturnType<typeof sendToAccountant>>) {
  await askIn('Harbour Bakery', 'company:open')
  const prepaid = [
    { code: '1400', debit: 64_066 },
    { code: '6300', credit: 64_066 },
  ]
  const mistaken = await ask('entries:post', { date: '2025-05-31', memo: 'Insurance paid ahead', lines: prepaid })
  await ask('entries:reverse', { id: mistaken, date: '2025-05-31' })
  await ask('entries:post', { date: DIVIDING, memo: 'Insurance paid ahead', lines: prepaid })
  await correctFuel(ask)
  await askIn('Sent back', 'accountant:changes', { save: true, dividingDate: DIVIDING })
  const figures = await reported(ask, FIRST_DAY, DIVIDING)
  await shutDown()
  return { figures, changes: join(folder('Sent back'), `accountant-changes-${DIVIDING}.json`) }
}

/** One of the drives was the owner's own. */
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

/** Brings the accountant's entries in, and gives the bakery's figures for the half year after that. */
export async function takeChanges({ ask }: Bakery, changes: string) {
  await ask('accountant:import', { payload: JSON.parse(readFileSync(changes, 'utf8')) })
  return reported(ask, FIRST_DAY, DIVIDING)
}
