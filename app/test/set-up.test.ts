import { spawnSync } from 'node:child_process'
import { chmodSync, cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'

const LIBRARY = 'node_modules/better-sqlite3/build/Release/better_sqlite3.node'

let root: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'orvane-set-up-'))
  for (const part of ['scripts/setup.js', 'scripts/display.js', 'src/desktop/browser-path.js']) {
    cpSync(join(import.meta.dirname, '..', part), join(root, 'app', part))
  }
  write('package.json', '{ "type": "module" }')
  write('package-lock.json', '{}')
  write('node_modules/.package-lock.json', '{}')
  write(`node_modules/@esbuild/${process.platform}-${process.arch}/package.json`, '{}')
  // Stands in for npm, and notes that it was asked.
  write('bin/npm', `#!/bin/sh\ntouch '${join(root, 'installed')}'\n`)
  chmodSync(join(root, 'bin/npm'), 0o755)
})
afterEach(() => rmSync(root, { recursive: true }))

function write(path: string, text: string) {
  mkdirSync(join(root, path, '..'), { recursive: true })
  writeFileSync(join(root, path), text)
}

const setUp = () =>
  spawnSync(process.execPath, ['--eval', 'import("./app/scripts/setup.js").then((script) => script.setUp())'], {
    cwd: root,
    encoding: 'utf8',
    env: { ...process.env, PATH: [join(root, 'bin'), process.env.PATH].join(delimiter) },
  })

test.skipIf(process.platform === 'win32').each([
  ['is missing', undefined, true],
  ['the system refuses', 'no library', false],
])(
  'a library that %s ends the start in words, and is installed anew only when that can help',
  (_, library, isInstalled) => {
    if (library) write(LIBRARY, library)
    const { status, stderr } = setUp()
    expect(status).toBe(1)
    expect(stderr).toContain('This computer refuses to load a part of the program:')
    expect(existsSync(join(root, 'installed'))).toBe(isInstalled)
  },
)
