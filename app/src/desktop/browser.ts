/** Starts the computer's own Chromium-based browser, which shows the window and prints pages. */
import puppeteer, { type Browser } from 'puppeteer-core'
import { findBrowser } from './browser-path'

/** Starts a browser that is controlled through a pipe, which no other program can reach. */
export async function startBrowser(profile: string, flags: string[]): Promise<Browser> {
  const executablePath = findBrowser()
  if (!executablePath) {
    throw new Error(
      'Orvane Viziv needs Microsoft Edge, Google Chrome or Chromium. Install one of them and start again.',
    )
  }
  const launching = puppeteer.launch({
    executablePath,
    pipe: true,
    defaultViewport: null,
    ignoreDefaultArgs: true,
    args: [`--user-data-dir=${profile}`, ...OURS, ...QUIET, ...flags],
    // The program itself closes the browser on these signals. If the program is killed, the closed pipe ends the
    // browser.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  })
  return inWords(launching, `${executablePath} did not start. Start again, or name another browser in ORVANE_BROWSER.`)
}

/** Replaces a failure of the browser, which speaks of its protocol, with a sentence for the person. */
export async function inWords<Result>(work: Promise<Result>, sentence: string): Promise<Result> {
  try {
    return await work
  } catch (cause) {
    throw new Error(sentence, { cause })
  }
}

/**
 * Flags that let the browser start for everybody, and keep it from replacing itself with a process that has no pipe.
 */
const OURS = [
  // On Windows the browser would restart itself when an administrator or a compatibility mode starts it.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // The sandbox does not work for root, which is the usual user in containers.
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
]

/**
 * Flags that switch off what the program has no use for: first-run pages, sync, messages to the browser's maker,
 * bubbles. The window shows only local files, so the browser may look up no host and send no packets.
 */
const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-client-side-phishing-detection',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-dev-shm-usage',
  '--disable-domain-reliability',
  '--disable-extensions',
  '--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication',
  '--disable-save-password-bubble',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--host-resolver-rules=MAP * ~NOTFOUND',
  '--metrics-recording-only',
  '--password-store=basic',
  '--use-mock-keychain',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
]
