/**
 * Runs the same year twice: with the usual chart of accounts, and with one where the usual numbers belong to other
 * accounts. All reports must be equal.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { FIRST_DAY, MONTH_ENDS, openBakery, shareBooks, YEAR } from './bakery'
import { furnishBakehouse } from './baking'
import { checkOpening, openAccounts } from './banking'
import { openOffice } from './buying'
import { type Chart, CLASHING_NUMBERS, USUAL_NUMBERS } from './chart'
import { closeMonth, endMonth, planYear, sellVan } from './closing'
import { liveThroughMonth } from './living'
import { moveIn } from './moving-in'
import { writeWorkpapers } from './moving-on'
import { everyReport } from './proofs'
import { openCounter } from './selling'
import { buildTown } from './town'
import { hire } from './working'

const SEED = Number(process.env.YEAR_SEED ?? 1)
const SIZE = Number(process.env.YEAR_SIZE ?? 0.02)

test(
  `a company's reports say the same whatever numbers its accounts have (seed ${SEED})`,
  async () => {
    expect(inOrder(await reportsOfYear(CLASHING_NUMBERS))).toEqual(inOrder(await reportsOfYear(USUAL_NUMBERS)))
  },
  240_000 + SIZE * 2_000_000,
)

/** The reports without what may differ: the order of the accounts, and the times at which records were written. */
const inOrder = (reports: object): object =>
  JSON.parse(JSON.stringify(reports), (key, value) => {
    if (/(_at|At)$/.test(key)) return undefined
    const isOfAccounts = Array.isArray(value) && value.every((row) => typeof row?.code === 'string')
    return isOfAccounts ? value.sort((one, other) => one.code.localeCompare(other.code)) : value
  })

async function reportsOfYear(chart: Chart) {
  const home = mkdtempSync(join(tmpdir(), 'any-chart-'))
  const town = await buildTown(chart)
  const bakery = await openBakery(home, town, { seed: SEED, size: SIZE })
  for (const begin of [moveIn, shareBooks, checkOpening, furnishBakehouse, openCounter, openOffice]) await begin(bakery)
  for (const begin of [openAccounts, hire, planYear]) await begin(bakery)
  bakery.on('2025-10-01', (day) => sellVan(bakery, day))
  for (const monthEnd of MONTH_ENDS) {
    await liveThroughMonth(bakery, monthEnd)
    await endMonth(bakery, monthEnd)
    await closeMonth(bakery, monthEnd)
  }
  await writeWorkpapers(bakery)
  await bakery.ask('close:year', { year: YEAR })
  const period = { from: FIRST_DAY, to: MONTH_ENDS.at(-1) ?? '' }
  const reports = {
    ...(await everyReport(bakery.ask)),
    cashFlow: await bakery.ask('reports:cashFlow', period),
    chart: await bakery.ask('accounts:list'),
  }
  await bakery.shutDown()
  town.close()
  rmSync(home, { recursive: true })
  return reports
}
