// Makes this computer ready for both commands: the packages, and the system's programs that they need.
// It needs nothing but Node, says what it does, and is silent and quick when there is nothing to do.
import { execSync } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { findBrowser, findProgram } from '../src/desktop/browser-path.js'
import { hasDisplay } from './display.js'

const root = new URL('../../', import.meta.url)

export function setUp({ forTests = false } = {}) {
  if (!packagesAreReady()) installPackages()
  const refusal = whyNotLoaded()
  if (refusal) {
    stop(
      `This computer refuses to load a part of the program:\n\n  ${refusal}\n\nAllow it in your virus protection, or delete the folder node_modules, and start again.`,
    )
  }
  const missing = missingPrograms(forTests)
  // The tests leave out what their computer cannot do, so nobody has to install it by hand.
  if (forTests && canInstall()) missing.push(...missingForTests())
  if (missing.length > 0) installPrograms(missing)
}

/** Whether the lock file's packages are installed, for this kind of computer and the Node that runs now. */
function packagesAreReady() {
  const changedAt = (/** @type {string} */ path) =>
    statSync(new URL(path, root), { throwIfNoEntry: false })?.mtimeMs ?? 0
  if (changedAt('package-lock.json') > changedAt('node_modules/.package-lock.json')) return false
  if (!existsSync(new URL(`node_modules/@esbuild/${process.platform}-${process.arch}`, root))) return false
  // What the system refuses for another reason would be refused again.
  return !/Cannot find module|NODE_MODULE_VERSION/.test(whyNotLoaded())
}

/** What is said against loading the one library that the program cannot do without; empty when it loads. */
function whyNotLoaded() {
  try {
    createRequire(root)('./node_modules/better-sqlite3/build/Release/better_sqlite3.node')
    return ''
  } catch (error) {
    return String(error instanceof Error ? error.message : error)
  }
}

function installPackages() {
  console.log('Installing the packages. The first time this can take a minute or two.')
  // Where a package cannot fetch its ready-made part, it builds it: with the headers that came with Node, if any did.
  const node = join(dirname(process.execPath), '..')
  if (existsSync(join(node, 'include/node/node.h'))) process.env.npm_config_nodedir ??= node
  run('npm ci --include=dev --no-audit --no-fund')
}

/** The system's programs that are needed and not there, by the names of their Debian packages. */
function missingPrograms(/** @type {boolean} */ forTests) {
  const missing = []
  if (!findBrowser()) missing.push('chromium')
  if (process.platform === 'linux') {
    if (!findProgram('zenity') && !findProgram('kdialog')) missing.push('zenity')
    // The tests open their windows where they disturb nobody.
    if ((forTests || !hasDisplay()) && !findProgram('Xvfb')) missing.push('xvfb')
  }
  return missing
}

/** A keyring of the system's, for the tests of what keeps secrets. */
function missingForTests() {
  const packages = { 'dbus-daemon': 'dbus', 'gnome-keyring-daemon': 'gnome-keyring' }
  return Object.entries(packages).flatMap(([program, name]) => (findProgram(program) ? [] : [name]))
}

const canInstall = () => process.getuid?.() === 0 && Boolean(findProgram('apt-get'))

function installPrograms(/** @type {string[]} */ missing) {
  const names = missing.join(' ')
  if (canInstall()) {
    console.log(`Installing what this computer lacks: ${names}.`)
    const install = 'DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends'
    run(`apt-get update -qq && ${install} ${names} >/dev/null`)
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

function run(/** @type {string} */ command) {
  try {
    execSync(command, { cwd: root, stdio: ['ignore', 'inherit', 'inherit'] })
  } catch {
    stop(`This did not work: ${command}`)
  }
}

function stop(/** @type {string} */ sentence) {
  console.error(sentence)
  process.exit(1)
}
