import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chooseFiles, chooseFolder } from '../../src/desktop/dialogs'

const REFUSED = 'Cannot add type. Definition of new types is not supported in this language mode.'
const below = { pid: 42, ending: new AbortController().signal }

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-dialogs-'))
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
  rmSync(folder, { recursive: true })
})

/** Pretends to run on another system, with a shell script in place of the program that shows its dialogs. */
function system(platform: string, program: string, script: string) {
  vi.stubGlobal('process', { ...process, platform })
  writeFileSync(join(folder, program), `#!/bin/sh\n${script}\n`)
  chmodSync(join(folder, program), 0o755)
}

test.skipIf(process.platform === 'win32').each([
  ['win32', 'powershell.exe', 'exit 0', null],
  ['win32', 'powershell.exe', `echo '${REFUSED}'; exit 1`, REFUSED],
  ['darwin', 'osascript', "echo '66:95: execution error: Abgebrochen. (-128)' >&2; exit 1", null],
  ['darwin', 'osascript', "echo 'execution error: Not allowed. (-1743)' >&2; exit 1", 'Not allowed. (-1743)'],
  ['linux', 'zenity', 'exit 1', null],
  ['linux', 'zenity', 'exit 255', 'zenity'],
])(
  'on %s, a dialog that fails is told from one that is cancelled: %s: %s',
  async (platform, program, script, reason) => {
    system(platform, program, script)
    const asked = chooseFiles({ title: 'Attach', kind: 'Receipts', extensions: ['pdf'] }, below)
    if (reason === null) expect(await asked).toBeNull()
    else await expect(asked).rejects.toThrow(reason)
  },
)

test.skipIf(process.platform === 'win32')('on a Mac, the title of a dialog cannot run as a script', async () => {
  const countScripts = 'while getopts ae:il:s: option; do [ $option = e ] && scripts="$scripts e"; done; echo $scripts'
  system('darwin', 'osascript', countScripts)
  const title = '-eproperty planted : do shell script "open -a Calculator"'
  expect(await chooseFiles({ title, kind: 'Receipts', extensions: ['pdf'] }, below)).toEqual(['e'])
})

test.skipIf(process.platform === 'win32')('a folder that does not exist is asked for again', async () => {
  const [typed, questions] = [join(folder, 'Nguyễn'), join(folder, 'questions')]
  system(
    'win32',
    'powershell.exe',
    `[ -f '${questions}' ] && mkdir '${typed}'; echo "$ORVANE_QUESTION" >> '${questions}'; echo '${typed}'`,
  )
  const question = { title: 'Where?', buttonLabel: 'Create company here' }
  expect(await chooseFolder(question, below)).toBe(typed)
  const asked = readFileSync(questions, 'utf8').trim().split('\n')
  expect(asked.map((line) => JSON.parse(line))).toEqual([
    { pid: 42, ...question },
    { pid: 42, ...question },
  ])
})
