import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { findProgram } from '../../src/desktop/browser-path'
import { createSecrets } from '../../src/desktop/secrets'

const home = mkdtempSync(join(tmpdir(), 'orvane-keyring-'))

afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true, force: true })
})

const hasKeyring = findProgram('dbus-daemon') && findProgram('gnome-keyring-daemon')

// Retries, since this keyring ends itself now and then when a program has only just connected.
test.runIf(hasKeyring)(
  'secrets need a keyring, outlast a restart, and are refused once tampered with',
  { retry: 2 },
  async () => {
    await openSession()
    expect(createSecrets(home).available()).toBe(false)
    openKeyring()
    await expect.poll(() => createSecrets(home).available()).toBe(true)

    const wrapped = createSecrets(home).encrypt('correct horse – Pferd')
    const afterRestart = createSecrets(home)
    expect(afterRestart.decrypt(wrapped)).toBe('correct horse – Pferd')

    const bytes = Buffer.from(wrapped, 'base64')
    expect(bytes.toString('latin1')).not.toContain('horse')
    bytes.writeUInt8(bytes.readUInt8(bytes.length - 1) ^ 1, bytes.length - 1)
    expect(() => afterRestart.decrypt(bytes.toString('base64'))).toThrow()
  },
)

test.skipIf(process.platform === 'win32')('on Windows, the key is found by whichever store works', () => {
  // It stands in for the system's protection, and notes how often it is asked.
  const script = `#!/bin/sh\necho asked >> '${home}/asked'\ncase "$*" in *::Protect*) echo "sealed $(cat)";; *) sed 's/sealed //';; esac\n`
  writeFileSync(join(home, 'powershell.exe'), script, { mode: 0o755 })
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`)
  vi.stubGlobal('process', { ...process, platform: 'win32' })
  const settings = join(home, 'settings')
  const missing = () => {
    throw new Error('The specified module could not be found.')
  }
  let kept: string | null = null
  const keyring = () => ({
    has: () => kept !== null,
    read: () => kept,
    write: (key: string) => {
      kept = key
    },
  })

  const wrapped = createSecrets(settings, missing).encrypt('sea')
  expect(readFileSync(join(settings, 'secrets.key'), 'utf8')).toMatch(/^sealed /)
  for (const opened of [missing, keyring, keyring, missing]) {
    expect(createSecrets(settings, opened).decrypt(wrapped)).toBe('sea')
  }
  // Once the keyring has the key, the slower way is not asked any more.
  expect(readFileSync(join(home, 'asked'), 'utf8').trim().split('\n')).toHaveLength(4)

  writeFileSync(join(home, 'powershell.exe'), '#!/bin/sh\nexit 1\n')
  expect(createSecrets(settings, missing).available()).toBe(false)
  vi.unstubAllGlobals()
})

/** Starts a message bus for this test alone, without a keyring. */
async function openSession() {
  // Always the same address, since a process asks for it only once.
  const address = `unix:path=${join(home, 'bus')}`
  const settings = join(home, 'bus.conf')
  writeFileSync(
    settings,
    `<busconfig><type>session</type><listen>${address}</listen>
     <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`,
  )
  for (const name of ['HOME', 'XDG_DATA_HOME', 'XDG_RUNTIME_DIR']) vi.stubEnv(name, home)
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address)
  const bus = spawn('dbus-daemon', [`--config-file=${settings}`, '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  onTestFinished(async () => {
    if (bus.kill()) await once(bus, 'exit')
  })
  await once(bus.stdout, 'data')
}

/** Starts a keyring in the background. It ends together with the message bus. */
function openKeyring() {
  execFileSync('gnome-keyring-daemon', ['--unlock', '--components=secrets'], { input: 'password', stdio: 'pipe' })
}
