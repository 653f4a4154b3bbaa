// `npm run bench`: measures how fast the program is, on a company with ten years of books that is created the first
// time.
import { spawnSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { build } from './build.js'
import { bundle } from './bundle.js'
import { ensureDisplay } from './display.js'
import { setUp } from './setup.js'

await setUp()
await Promise.all([build(), ensureDisplay()])
for (const program of ['make.ts', 'bench.ts']) {
  const file = await bundle(fileURLToPath(new URL(`../bench/${program}`, import.meta.url)))
  const { status } = spawnSync(process.execPath, [...process.execArgv, file, ...process.argv.slice(2)], {
    stdio: 'inherit',
  })
  if (status !== 0) process.exit(status ?? 1)
}
