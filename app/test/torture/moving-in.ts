/** A program that imports a company from another program's files, and is killed while doing so. */
import { writeSync } from 'node:fs'
import { join } from 'node:path'
import { startComputer } from '../main/computer'

const [folder = '', exports = ''] = process.argv.slice(2)
const files = {
  iif: join(exports, 'lists.iif'),
  trialBalance: join(exports, 'trial-balance.csv'),
  openInvoices: join(exports, 'receivables.csv'),
  openBills: join(exports, 'payables.csv'),
}
const { ask, choose } = startComputer('DESK')
await choose('company:new', folder)
writeSync(1, 'begun\n')
await ask('qb:apply', { files, cutover: '2026-03-31' })
writeSync(1, 'done\n')
setInterval(() => {}, 1000)
