// Installs what the program needs from npm: its packages, and Node if the computer's own is too old.
import { mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { fail, run, step } from './steps.js'

export const root = new URL('../../', import.meta.url)
/** The folder for the program's own Node. It is outside node_modules, which npm empties at each installation. */
export const kept = new URL('.node/', root)

/** Installs the packages of a folder's lock file, and verifies their checksums. Nothing is compiled. */
export const installPackages = (/** @type {string} */ what, folder = root) =>
  step(what, async () => {
    const install = `npm ci --include=dev --ignore-scripts --no-audit --no-fund --loglevel=error ${PATIENCE}`
    try {
      await run(install, folder)
    } catch (failure) {
      if (!/EACCES|EROFS/.test(String(failure))) throw failure
      // npm keeps what it fetches in the person's home folder. On some computers it may not write there.
      await run(`${install} --cache=${CACHE}`, folder)
      rmSync(new URL(CACHE, folder), { recursive: true, force: true })
    }
  })

/** A cache for one installation, inside the folder that is installed. */
const CACHE = '.node/npm'

/**
 * Short waits. Otherwise npm would take more than a minute to fail without internet, and a quarter of an hour when
 * nothing answers.
 */
const PATIENCE = '--fetch-retry-mintimeout=1000 --fetch-retry-maxtimeout=5000 --fetch-timeout=60000'

/**
 * Installs or builds something that is missing. If several commands notice this at once, one does it and the others
 * wait.
 */
export async function bringOnce(/** @type {() => boolean} */ isThere, /** @type {() => Promise<void>} */ bring) {
  if (isThere()) return
  try {
    mkdirSync(kept, { recursive: true })
    while (!takeLock()) await new Promise((resolve) => setTimeout(resolve, 200))
    const pulse = setInterval(() => writeFileSync(lock, ''), LOCK_LASTS_MS / 10)
    process.once('exit', release)
    if (!isThere()) await bring()
    clearInterval(pulse)
    process.off('exit', release)
    release()
  } catch (failure) {
    fail(failure)
  }
}

/**
 * The lock file of the command that is at work. It is rewritten regularly, so that others can tell when that command
 * has died.
 */
const lock = new URL('busy', kept)
const LOCK_LASTS_MS = 5000

function takeLock() {
  try {
    writeFileSync(lock, '', { flag: 'wx' })
    return true
  } catch (failure) {
    if (!String(failure).includes('EEXIST')) throw failure
    const writtenAt = statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (Date.now() - writtenAt > LOCK_LASTS_MS) release()
    return false
  }
}

const release = () => rmSync(lock, { force: true })
