// Runs a part of the tests much longer than `npm test` does. Environment variables tell those tests how long.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'

export function runLongTest(/** @type {string} */ path, /** @type {Record<string, string>} */ asked) {
  const tests = spawn(
    process.execPath,
    [fileURLToPath(new URL('test.js', import.meta.url)), path, '--disable-console-intercept'],
    { stdio: 'inherit', env: { ...process.env, ...asked } },
  )
  tests.once('exit', (code) => process.exit(code ?? 1))
}
