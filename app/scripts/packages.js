// Brings what the program needs from npm's registry: its packages, and a Node where the computer's own is too old.
import { mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { fail, run, step } from './steps.js'

export const root = new URL('../../', import.meta.url)
/** What the set-up keeps beside the packages: npm empties their folder whenever it installs them. */
export const kept = new URL('.node/', root)

/** Installs what the folder's lock file lists, each held against its checksum there. Nothing is compiled. */
export const installPackages = (/** @type {string} */ what, folder = root) =>
  step(what, () =>
    run(`npm ci --include=dev --ignore-scripts --no-audit --no-fund --loglevel=error ${PATIENCE}`, folder),
  )

/** Without the internet, npm would take more than a minute to say so. */
const PATIENCE = '--fetch-retry-mintimeout=1000 --fetch-retry-maxtimeout=5000'

/** Brings what is missing, once, however many commands find at the same moment that it is. */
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

/** Written anew all the time by the command that brings something, so that none waits for one that was ended. */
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
