import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openExternal, reveal } from '../../src/desktop/opener'

/** Replaces the system's command for opening files by one that writes their paths into `opened`. */
const folder = mkdtempSync(join(tmpdir(), 'orvane-opener-'))
const opened = join(folder, 'opened')
for (const opener of ['open', 'xdg-open']) standIn(opener, `printf '%s' "$*" > '${opened}'`)

function standIn(program: string, script: string) {
  writeFileSync(join(folder, program), `#!/bin/sh\n${script}\n`)
  chmodSync(join(folder, program), 0o755)
}

beforeEach(() => void vi.stubEnv('PATH', `${folder}:${process.env.PATH}`))
afterEach(() => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})
afterAll(() => rmSync(folder, { recursive: true }))

test.each([
  ['http://plaid.com/', 'Only https links are opened.'],
  ['file:///etc/passwd', 'Only https links are opened.'],
  ['https://notplaid.com/', 'This program will not open notplaid.com.'],
  ['https://plaid.com.evil.example/', 'This program will not open plaid.com.evil.example.'],
  ['https://plaid.com@evil.example/', 'This program will not open evil.example.'],
  ['plaid.com', 'Invalid URL'],
])('%s is not opened', async (address, refusal) => {
  await expect(openExternal(address)).rejects.toThrow(refusal)
  expect(existsSync(opened)).toBe(false)
})

test.skipIf(process.platform === 'win32')(
  'a sub-domain of a known service goes to the browser as one argument',
  async () => {
    await openExternal('https://Secure.Plaid.com/link?a=1&b=$(id) c')
    expect(readFileSync(opened, 'utf8')).toBe('https://secure.plaid.com/link?a=1&b=$(id)%20c')
  },
)

test.skipIf(process.platform === 'win32').each([
  ['Google Chrome', '-n -a /Applications/Google Chrome.app --args https://plaid.com/'],
  ['Safari', 'https://plaid.com/'],
])('on a Mac whose links go to %s, they never go to the copy that draws the window', async (browser, asked) => {
  vi.stubGlobal('process', { ...process, platform: 'darwin' })
  vi.stubEnv('ORVANE_BROWSER', '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome')
  standIn('osascript', `echo '/Applications/${browser}.app'`)
  await openExternal('https://plaid.com')
  expect(readFileSync(opened, 'utf8')).toBe(asked)
})

test.skipIf(process.platform === 'win32')(
  'on a Mac, a company folder that could be a program is only shown',
  async () => {
    vi.stubGlobal('process', { ...process, platform: 'darwin' })
    reveal('/Users/ann/Harbour Bakery.app')
    await expect.poll(() => readFileSync(opened, 'utf8')).toBe('-R /Users/ann/Harbour Bakery.app')
  },
)
