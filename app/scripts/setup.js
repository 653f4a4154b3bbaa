// Prepares this computer for running or testing the program: installs packages and missing system programs. It needs
// only Node, says what it does, and is quick when there is nothing to do.
import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { findBrowser, findProgram } from '../src/desktop/browser-path.js'
import { hasDisplay } from './display.js'
import { ensureNode } from './node.js'
import { bringOnce, installPackages, root } from './packages.js'
import { run, step, stop } from './steps.js'

export async function setUp({ forTests = false } = {}) {
  await ensureNode()
  await bringOnce(packagesAreReady, () => installPackages('Installing the packages. The first time takes a minute…'))
  const refusal = whyNotLoaded()
  if (refusal) {
    stop(
      `This computer refuses to load a part of the program:\n\n  ${refusal}\n\nAllow it in your virus protection, or delete the folder node_modules, and start again.`,
    )
  }
  const missing = missingPrograms(forTests)
  // Tests that need more programs are skipped where those cannot be installed automatically.
  if (forTests && canInstall()) missing.push(...missingForTests())
  if (missing.length > 0) await installPrograms(missing)
}

/**
 * Whether all packages of the lock file are installed for this kind of computer. A virus scanner may also have removed
 * the SQLite library.
 */
function packagesAreReady() {
  const { platform, arch } = process
  const parts = [`@esbuild/${platform}-${arch}`, `better-sqlite3/prebuilds/${platform}-${arch}.node`]
  if (!parts.every((part) => existsSync(new URL(`node_modules/${part}`, root)))) return false
  const installed = packagesIn('node_modules/.package-lock.json')
  return Object.entries(packagesIn('package-lock.json')).every(
    // Packages for other kinds of computers are optional, and not installed.
    ([path, { version, optional }]) => !path || (installed[path] ? installed[path].version === version : optional),
  )
}

/** @returns {Record<string, { version?: string, optional?: boolean }>} */
function packagesIn(/** @type {string} */ lockFile) {
  const url = new URL(lockFile, root)
  return existsSync(url) ? JSON.parse(readFileSync(url, 'utf8')).packages : {}
}

/** The reason why better-sqlite3 cannot be loaded; empty when it works. */
function whyNotLoaded() {
  try {
    const Database = createRequire(root)('better-sqlite3')
    new Database(':memory:').close()
    return ''
  } catch (error) {
    return String(error instanceof Error ? error.message : error)
  }
}

/** The missing system programs, by the names of their Debian packages. */
function missingPrograms(/** @type {boolean} */ forTests) {
  const missing = []
  if (!findBrowser()) missing.push('chromium')
  if (process.platform === 'linux') {
    if (!findProgram('zenity') && !findProgram('kdialog')) missing.push('zenity')
    // Tests show their windows on a virtual screen, so that they disturb nobody.
    if ((forTests || !hasDisplay()) && !findProgram('Xvfb')) missing.push('xvfb')
  }
  return missing
}

/** The programs of a system keyring, for the tests of stored secrets. */
function missingForTests() {
  const packages = { 'dbus-daemon': 'dbus', 'gnome-keyring-daemon': 'gnome-keyring' }
  return Object.entries(packages).flatMap(([program, name]) => (findProgram(program) ? [] : [name]))
}

const canInstall = () => process.getuid?.() === 0 && Boolean(findProgram('apt-get'))

async function installPrograms(/** @type {string[]} */ missing) {
  const names = missing.join(' ')
  if (canInstall()) {
    // Waits while the system, or another command, is installing something.
    const install =
      'DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends -o DPkg::Lock::Timeout=300'
    await step(`Installing what this computer lacks: ${names}…`, () =>
      run(`apt-get update -qq && ${install} ${names}`, root),
    )
  } else if (process.platform === 'linux') {
    stop(`This computer lacks what the program needs (${names}). To install it, type:\n\n  ${installCommand(names)}\n`)
  } else {
    stop(
      'The window is drawn by Microsoft Edge, Google Chrome or Chromium, and this computer has none of them. Get one from https://www.microsoft.com/edge and start again.',
    )
  }
}

function installCommand(/** @type {string} */ names) {
  if (findProgram('dnf')) return `sudo dnf install ${names.replace('xvfb', 'xorg-x11-server-Xvfb')}`
  if (findProgram('pacman')) return `sudo pacman -S ${names.replace('xvfb', 'xorg-server-xvfb')}`
  return `sudo apt-get install ${names}`
}
