/** Measures what people wait for at the window: the program's start, and each screen after a click. */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import type { Browser } from 'puppeteer-core'
import { openDesktop } from '../src/desktop'
import { startBrowser } from '../src/desktop/browser'
import type { Part } from './engine'
import { type Figure, measure } from './measure'

const STARTS = 5
const START = { ms: 2000 }
const CLICKS = 5
/** A screen counts as drawn when it has made no requests or changes for this long. */
const QUIET_MS = 400

const app = new URL('../../', import.meta.url)

export const windowParts = (folder: string): Part[] => [
  { name: 'Screens, from the click until they are drawn', figures: screenFigures(folder) },
  { name: 'Start', figures: startFigures() },
]

async function* startFigures(): AsyncGenerator<Figure> {
  const profile = join(process.env.ORVANE_SETTINGS ?? tmpdir(), 'bare')
  let bare: Browser | undefined
  yield measure({
    what: 'A browser with nothing in it',
    prepare: () => bare?.close(),
    async work() {
      bare = await startBrowser(profile, ['about:blank'])
    },
    atMost: START,
    turns: STARTS,
  })
  await bare?.close()
  const times: number[] = []
  for (let n = 0; n < STARTS; n++) {
    const start = performance.now()
    const program = fork(fileURLToPath(new URL('scripts/start.js', app)))
    const ended = once(program, 'exit')
    await Promise.race([once(program, 'message'), ended])
    if (program.exitCode !== null) throw new Error('The program did not start.')
    times.push(performance.now() - start)
    program.kill('SIGTERM')
    await ended
  }
  yield { what: 'The window, from the start command', ms: Math.min(...times), atMost: START }
}

/** Opens the program with a company, and goes through all of its screens. */
async function* screenFigures(folder: string): AsyncGenerator<Figure> {
  const { start }: typeof import('../src/main') = await import(new URL('dist/main.js', app).href)
  const desktop = openDesktop()
  let asking = 0
  let answeredAt = 0
  const { window, quit } = await start({
    ...desktop,
    host: { ...desktop.host, chooseFolder: async () => folder },
    openWindow: (options) =>
      desktop.openWindow({
        ...options,
        async answer(...asked) {
          asking++
          return options.answer(...asked).finally(() => {
            asking--
            answeredAt = performance.now()
          })
        },
      }),
  })
  const { frame } = window
  /** Clicks an element, and returns the time until the last change was visible. */
  const draw = async (selector: string): Promise<number> => {
    await frame.evaluate(clickAndWatch, selector)
    for (;;) {
      await wait(20)
      const { drawnAfter, quietForMs } = await frame.evaluate(lookAgain)
      if (!asking && Math.min(quietForMs, performance.now() - answeredAt) > QUIET_MS) return drawnAfter
    }
  }
  try {
    await frame.click('[data-act=open-company]')
    await frame.waitForSelector('.ov')
    const screens = await frame.$$eval('.side-scroll [data-screen]', (all) =>
      all.map((button) => [(button as HTMLElement).dataset.screen ?? '', button.textContent?.trim() ?? '']),
    )
    const times = new Map<string, number[]>()
    for (let n = 0; n < CLICKS; n++) {
      for (const [key = '', label = ''] of screens) {
        times.set(label, [...(times.get(label) ?? []), await draw(`.side-scroll [data-screen=${key}]`)])
      }
    }
    for (const [label, ms] of times) yield { what: `Screen: ${label}`, ms: Math.min(...ms), atMost: { ms: 100 } }
  } finally {
    await quit()
  }
}

// The next two functions run in the page, and share their state there.

interface Watched {
  watch?: { clickedAt: number; drawnAt: number; undrawn: number; observer: MutationObserver }
}

function clickAndWatch(selector: string): void {
  const page = window as Watched
  page.watch?.observer.disconnect()
  const now = performance.now()
  const observer = new MutationObserver((changes) => {
    // Totals over all years appear later by themselves, and nobody has to wait for them.
    if (changes.every(({ target }) => (target as Element).closest?.('.later, .ov .part'))) return
    // A change is visible once the next frame was drawn.
    watch.undrawn++
    requestAnimationFrame(() =>
      setTimeout(() => {
        watch.undrawn--
        watch.drawnAt = performance.now()
      }),
    )
  })
  const watch = { clickedAt: now, drawnAt: now, undrawn: 0, observer }
  page.watch = watch
  observer.observe(document.body, { subtree: true, childList: true, characterData: true })
  document.querySelector<HTMLElement>(selector)?.click()
}

function lookAgain(): { drawnAfter: number; quietForMs: number } {
  const { clickedAt = 0, drawnAt = 0, undrawn = 0 } = (window as Watched).watch ?? {}
  return { drawnAfter: drawnAt - clickedAt, quietForMs: undrawn ? 0 : performance.now() - drawnAt }
}
