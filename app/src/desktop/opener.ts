/** Opens files, folders and web addresses with the desktop's own programs. */
import { execFile, spawn } from 'node:child_process'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { OPENED_DOMAINS } from '../core/installation/sites'
import { findBrowser } from './browser-path'

export function reveal(path: string): void {
  // A Mac would start such a folder as a program, and the books may have come in one.
  if (process.platform === 'darwin' && /\.app$/i.test(path)) showInFolder(path)
  else (process.platform === 'win32' ? explorer(`"${path}"`) : open(path)).catch(() => {})
}

/** Shows a file selected in its folder, or just the folder where that is not possible. */
export function showInFolder(path: string): void {
  const shown =
    process.platform === 'win32'
      ? explorer(`/select,"${path}"`)
      : process.platform === 'darwin'
        ? run('open', ['-R', path])
        : run('dbus-send', [
            ...SHOW_ITEMS,
            `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`,
            'string:',
          ])
  shown.catch(() => reveal(dirname(path)))
}

const SHOW_ITEMS = [
  '--session',
  '--print-reply',
  '--dest=org.freedesktop.FileManager1',
  '/org/freedesktop/FileManager1',
  'org.freedesktop.FileManager1.ShowItems',
]

/** Opens an address in the person's own browser, if it is https and belongs to a service that the program uses. */
export async function openExternal(address: string): Promise<void> {
  const { protocol, hostname, href } = new URL(String(address))
  if (protocol !== 'https:') throw new Error('Only https links are opened.')
  if (!OPENED_DOMAINS.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`))) {
    throw new Error(`This program will not open ${hostname}.`)
  }
  await (process.platform === 'darwin' ? openOnMac(href) : open(href))
}

/**
 * Opens an address on macOS. The system hands it to any running copy of the person's browser, even to the one that
 * draws this program's window and can reach no site. If both are the same browser, another copy is started for the
 * address.
 */
async function openOnMac(address: string): Promise<void> {
  const { stdout: app } = await promisify(execFile)('osascript', [
    '-l',
    'JavaScript',
    '-e',
    BROWSER_FOR,
    address,
  ]).catch(() => ({ stdout: '' }))
  const drawsWindow = app.trim() !== '' && findBrowser()?.startsWith(`${app.trim()}/`)
  await run('open', drawsWindow ? ['-n', '-a', app.trim(), '--args', address] : [address])
}

const BROWSER_FOR = `ObjC.import('AppKit')
function run([address]) {
  return $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString(address)).path.js
}`

/** Explorer splits its arguments itself, so a path needs quotes: otherwise it would end at a comma. */
const explorer = (argument: string) => run('explorer.exe', [argument], { windowsVerbatimArguments: true })

function open(target: string): Promise<void> {
  // Only for web addresses. For files it fails with letters that are foreign to the system's language.
  if (process.platform === 'win32') return run('rundll32.exe', ['url.dll,FileProtocolHandler', target])
  return run(process.platform === 'darwin' ? 'open' : 'xdg-open', [target])
}

/** How long to wait for a program to fail. One that still runs after that counts as successful. */
const FAILS_WITHIN_MS = 2000

function run(program: string, args: string[], options: { windowsVerbatimArguments?: boolean } = {}): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { ...options, stdio: 'ignore', detached: process.platform !== 'win32' })
    child.unref()
    child.once('error', reject)
    // Explorer returns 1 even when it succeeds.
    child.once('exit', (code) => (code === 0 || program === 'explorer.exe' ? resolve() : reject(failure(program))))
    setTimeout(resolve, FAILS_WITHIN_MS).unref()
  })
}

const failure = (program: string) => new Error(`This computer could not open it: ${program} failed.`)
