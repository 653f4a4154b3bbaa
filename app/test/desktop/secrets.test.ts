import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { findProgram } from '../../src/desktop/browser-path'
import { createSecrets } from '../../src/desktop/secrets'

const home = mkdtempSync(join(tmpdir(), 'orvane-keyring-'))
let bus: ChildProcess | undefined

afterAll(async () => {
  vi.unstubAllEnvs()
  if (bus?.kill()) await once(bus, 'exit')
  rmSync(home, { recursive: true, force: true })
})

const hasKeyring = findProgram('dbus-daemon') && findProgram('gnome-keyring-daemon')

test.runIf(hasKeyring)('secrets need a keyring, outlast a restart, and are refused once tampered with', async () => {
  await openSession()
  expect(createSecrets().available()).toBe(false)
  openKeyring()
  await expect.poll(() => createSecrets().available()).toBe(true)

  const wrapped = createSecrets().encrypt('correct horse – Pferd')
  const afterRestart = createSecrets()
  expect(afterRestart.decrypt(wrapped)).toBe('correct horse – Pferd')

  const bytes = Buffer.from(wrapped, 'base64')
  expect(bytes.toString('latin1')).not.toContain('horse')
  bytes.writeUInt8(bytes.readUInt8(bytes.length - 1) ^ 1, bytes.length - 1)
  expect(() => afterRestart.decrypt(bytes.toString('base64'))).toThrow()
})

/** Starts a message bus for this test alone, without a keyring. */
async function openSession() {
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_DATA_HOME', home)
  vi.stubEnv('XDG_RUNTIME_DIR', home)
  const settings = join(home, 'bus.conf')
  writeFileSync(
    settings,
    `<busconfig><type>session</type><listen>unix:dir=${home}</listen>
     <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`,
  )
  const started = spawn('dbus-daemon', [`--config-file=${settings}`, '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  bus = started
  const [address] = await once(started.stdout, 'data')
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(address).trim())
}

/** Starts a keyring in the background. It ends together with the message bus. */
function openKeyring() {
  execFileSync('gnome-keyring-daemon', ['--unlock', '--components=secrets'], { input: 'password', stdio: 'pipe' })
}
