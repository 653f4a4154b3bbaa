import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'

const LIBRARY = `node_modules/better-sqlite3/prebuilds/${process.platform}-${process.arch}.node`
const LOCK = JSON.stringify({ packages: { 'node_modules/one': { version: '1.0.0' } } })

let root: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'orvane set-up '))
  for (const part of ['scripts', 'src/desktop/browser-path.js', 'src/core/installation/own-node.js']) {
    cpSync(join(import.meta.dirname, '..', part), join(root, 'app', part), { recursive: true })
  }
  write('package.json', '{ "type": "module" }')
  write('package-lock.json', LOCK)
  write('node_modules/.package-lock.json', LOCK)
  write(`node_modules/@esbuild/${process.platform}-${process.arch}/package.json`, '{}')
  write(
    'node_modules/better-sqlite3/index.js',
    `module.exports = require('./prebuilds/${process.platform}-${process.arch}')`,
  )
  write(LIBRARY, 'no library')
  npm('exit 0')
})
afterEach(() => rmSync(root, { recursive: true }))

function write(path: string, text: string, mode = 0o644) {
  mkdirSync(join(root, path, '..'), { recursive: true })
  writeFileSync(join(root, path), text, { mode })
}

/** Replaces npm by a script that notes each call. */
const npm = (script: string) => write('bin/npm', `#!/bin/sh\necho asked >>'${join(root, 'asked')}'\n${script}\n`, 0o755)

const timesAsked = () =>
  existsSync(join(root, 'asked')) ? readFileSync(join(root, 'asked'), 'utf8').trim().split('\n').length : 0

/** Runs the set-up as on this version of Node. */
function setUp(version = process.versions.node) {
  write(
    'app/scripts/command.js',
    `Object.defineProperty(process, 'versions', { value: { ...process.versions, node: '${version}' } })
     const { setUp } = await import('./setup.js')
     await setUp()`,
  )
  return spawnSync(process.execPath, ['app/scripts/command.js', 'given'], {
    cwd: root,
    encoding: 'utf8',
    env: { ...process.env, PATH: [join(root, 'bin'), process.env.PATH].join(delimiter) },
  })
}

describe.skipIf(process.platform === 'win32')('the set-up', () => {
  test.each([
    ['is missing', () => rmSync(join(root, LIBRARY)), 1],
    ['the system refuses', () => undefined, 0],
  ])('a library that %s ends the start in words, and is installed anew only when that can help', (_, spoil, times) => {
    spoil()
    const { status, stderr } = setUp()
    expect(status).toBe(1)
    expect(stderr).toContain('This computer refuses to load a part of the program:')
    expect(timesAsked()).toBe(times)
  })

  test.each([
    ['getaddrinfo ENOTFOUND somewhere', 'Connect it and start again.'],
    ['code FETCH_ERROR', 'Connect it and start again.'],
    ['code ENOSPC', 'Make room on it and start again.'],
    ['code SELF_SIGNED_CERT_IN_CHAIN', 'Install the newest Node.js'],
    ['something new\n  at a line\n  at another', 'This did not work: npm error something new   at a line. '],
  ])('packages that are not to be had (%s) end it in one sentence with the way out', (words, sentence) => {
    write('node_modules/.package-lock.json', LOCK.replace('1.0.0', '0.9.0'))
    npm(`echo 'npm error ${words}' >&2\nexit 1`)
    const { status, stdout, stderr } = setUp()
    expect(status).toBe(1)
    expect(stdout).toBe('Installing the packages. The first time takes a minute…\n')
    expect(stderr).toContain(sentence)
    expect(stderr.trim()).not.toContain('\n')
  })

  test('npm installs all the same where it may not write into the home folder', () => {
    rmSync(join(root, LIBRARY))
    npm('case "$*" in *--cache=*) ;; *) echo "npm error EACCES: mkdir /home/me/.npm" >&2; exit 1 ;; esac')
    // It then gets on to the library, which is none in this test.
    expect(setUp().stderr).toContain('This computer refuses to load a part of the program:')
    expect(timesAsked()).toBe(2)
  })

  test('on a Node that is too old, every command goes on with one of its own, which is fetched once', () => {
    const version = /VERSION = '(.*)'/.exec(readFileSync(join(root, 'app/scripts/node.js'), 'utf8'))?.[1]
    const node = `#!/bin/sh\n[ "$1" = --version ] && echo v${version} && exit\necho "went on with $2"\nexit 7`
    write('node', node, 0o755)
    npm(`grep -q sha512- package-lock.json && for part in $(grep -o 'node-[a-z0-9-]*' package.json); do
           mkdir -p node_modules/$part/bin && cp '${join(root, 'node')}' node_modules/$part/bin/
         done`)
    for (const old of ['20.20.2', '22.18.0', '23.11.1', '24.4.1']) {
      expect(setUp(old)).toMatchObject({ status: 7, stdout: expect.stringContaining('went on with given'), stderr: '' })
    }
    expect(timesAsked()).toBe(1)
  })
})
