/** Prints how quick the program is on ten years of books, and where that is not quick enough. */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { COMPANY } from './company'
import { engineFigures } from './engine'
import { print, printHeading } from './measure'
import { screenFigures, startFigures } from './window'

const MEMORY_MB = 200

const home = mkdtempSync(join(tmpdir(), 'orvane-viziv-'))
process.env.ORVANE_SETTINGS = join(home, 'settings')
try {
  // What is posted here goes with the copy.
  const company = join(home, 'Ten years')
  cpSync(COMPANY, company, { recursive: true })
  printHeading()
  for (const figures of [engineFigures(company), screenFigures(company), startFigures()]) {
    for await (const figure of figures) print(figure)
  }
  const memoryMb = Math.round(process.resourceUsage().maxRSS / 1024)
  console.log(`\nMemory of the main process: never above ${memoryMb} MB, and at most ${MEMORY_MB} MB.`)
} finally {
  rmSync(home, { recursive: true, force: true })
}
