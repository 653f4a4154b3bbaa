/** Monthly imports of files from other programs. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Bakery } from './bakery'
import { numberIn } from './chart'

/** Imports the market stall's sales, and bonuses that were paid by a payroll service. */
export async function bringIn({ ask, by, folder, town }: Bakery, day: string): Promise<void> {
  const [sold, paid] = [by.below(50_000) / 100, by.below(50_000) / 100]
  const save = (name: string, lines: string[]): { path: string } => {
    const path = join(folder('From others'), `${day} ${name}`)
    writeFileSync(path, lines.join('\n'))
    return { path }
  }
  const written = `${day.slice(5, 7)}/${day.slice(8)}/${day.slice(0, 4)}`
  const till = save('till.iif', [
    '!TRNS\tTRNSTYPE\tDATE\tNAME\tACCNT\tAMOUNT',
    '!SPL\tTRNSTYPE\tDATE\tNAME\tACCNT\tAMOUNT',
    '!ENDTRNS',
    `TRNS\tCASH SALE\t${written}\tMarket\tPetty Cash\t${sold}`,
    `SPL\tCASH SALE\t${written}\tMarket\tSales\t${-sold}`,
    'ENDTRNS',
  ])
  const bonuses = {
    ...save('bonuses.csv', ['Date,Account,Amount', `${day},Gross wages,${paid}`, `${day},Net pay,${-paid}`]),
    labelMap: { 'Gross wages': numberIn(town.chart, '6810'), 'Net pay': numberIn(town.chart, '1010') },
  }
  // Imported twice: the second time must add nothing.
  for (const times of [1, 0]) {
    const { imported, failed } = await ask('iif:apply', till)
    const { posted } = await ask('payroll:importApply', bonuses)
    if (imported !== times || posted.length !== times) {
      throw new Error(JSON.stringify({ day, imported, failed, posted }))
    }
  }
}
