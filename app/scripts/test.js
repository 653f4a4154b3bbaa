// `npm test`: prepares the computer, checks types, lint and format, and runs the tests.
// Arguments go to the test runner: `npm test -- app/test/house.test.ts`.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { setUp } from './setup.js'

await setUp({ forTests: true })
const tests = process.argv.slice(2)
if (tests.length === 0) {
  await Promise.all([run('typescript/bin/tsc'), run('@biomejs/biome/bin/biome', 'check', '--error-on-warnings')])
}
await run('vitest/vitest.mjs', 'run', ...tests)

/** Runs a program from a package, and ends the whole command if it fails. */
async function run(/** @type {string} */ program, /** @type {string[]} */ ...options) {
  const path = fileURLToPath(new URL(`../../node_modules/${program}`, import.meta.url))
  const child = spawn(process.execPath, [path, ...options], { stdio: ['ignore', 'inherit', 'inherit'] })
  const code = await new Promise((resolve) => child.once('exit', resolve))
  if (code !== 0) process.exit(code ?? 1)
}
