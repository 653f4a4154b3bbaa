/** The Chromium-based browser that is already on this computer: it draws the window and prints the pages. */
import puppeteer, { type Browser } from 'puppeteer-core'
import { findBrowser } from './browser-path'

/** Starts a browser that is spoken to over a pipe, which only this process holds. */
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
    // Whoever starts the program ends it in order; if it is killed, the closed pipe ends the browser.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  })
  return inWords(launching, `${executablePath} did not start. Start again, or name another browser in ORVANE_BROWSER.`)
}

/** Gives a browser's work. Its failures speak of its protocol, so whoever reads them gets a sentence instead. */
export async function inWords<Result>(work: Promise<Result>, sentence: string): Promise<Result> {
  try {
    return await work
  } catch (cause) {
    throw new Error(sentence, { cause })
  }
}

/** A browser that starts for whoever it is, and stays the process that we have started, on our pipe. */
const OURS = [
  // On Windows, one that an administrator starts, or that runs in a compatibility mode, would start itself anew.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // Its sandbox cannot start for the system's administrator, as whom containers run.
  ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
]

/**
 * A browser that minds its own business: no first-run pages, no sync, no talk with its maker, no bubbles. What it shows
 * is on this computer, so its pages find no other and send no packets.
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
