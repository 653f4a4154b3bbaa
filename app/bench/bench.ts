/**
 * Measures how fast the program is on ten years of books, and marks what is too slow. Words on the command line choose
 * the parts to measure, and a number multiplies the size of the books.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { COMPANY } from './company'
import { engineParts, type Part, unmeasured } from './engine'
import { OVER, print, printHeading } from './measure'
import { windowParts } from './window'
import { isNumber } from './years'

/**
 * With one thread beside it, the main process takes some 200 MB. Up to four may read the books at once. Node.js would keep
 * more memory for new objects than the program needs, so `npm start` limits that.
 */
const MEMORY_MB = 300

const wanted = process.argv.slice(2).filter((word) => !isNumber(word))
const home = mkdtempSync(join(tmpdir(), 'orvane-viziv-'))
process.env.ORVANE_SETTINGS = join(home, 'settings')
try {
  // A copy, so that the original stays unchanged.
  const company = join(home, 'Ten years')
  cpSync(COMPANY, company, { recursive: true })
  await go(windowParts(company))
  const memoryMb = Math.round(process.resourceUsage().maxRSS / 1024)
  const verdict = memoryMb > MEMORY_MB ? `  ${OVER}` : ''
  console.log(`\nMemory of the main process: ${memoryMb} MB, at most ${MEMORY_MB} MB.${verdict}`)
  await go(engineParts(company))
  if (wanted.length === 0) console.log(`\nNot measured: ${unmeasured().join(', ')}.`)
} finally {
  rmSync(home, { recursive: true, force: true })
}

async function go(parts: Iterable<Part> | AsyncIterable<Part>): Promise<void> {
  for await (const { name, figures } of parts) {
    if (wanted.length > 0 && !wanted.some((word) => name.toLowerCase().includes(word))) continue
    printHeading(name)
    try {
      for await (const figure of figures) print(figure)
    } catch (error) {
      // The other parts are still measured.
      console.log(error)
      process.exitCode = 1
    }
  }
}
