// What `npm test` does for seconds, some commands do for minutes: the same tests, told by the environment to go on.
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
