/** Opens the program in a real window, and uses it as a person does: clicking, typing and reading. */
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Dialog, type ElementHandle, type KeyInput, TimeoutError } from 'puppeteer-core'
import type { Answer, OperationName, Payload } from '../../src/api'
import { openDesktop } from '../../src/desktop'
import { SECRETS } from '../host'

/** The built program, as `npm start` runs it. */
const { start }: typeof import('../../src/main') = await import(new URL('../../dist/main.js', import.meta.url).href)

/** Checks by time, since a window behind another one draws no frames. */
const PATIENCE = { timeout: 60_000, polling: 20 }

/** What the browser says of an element that was redrawn or left with its page after it was found, or that has no place yet. */
const REDRAWN = /detached|not clickable|Cannot find context|context was destroyed/

export type Program = Awaited<ReturnType<typeof openProgram>>

/** Opens the program with its settings and companies in the test's own folder. */
export async function openProgram(home: string) {
  process.env.ORVANE_SETTINGS = join(home, 'settings')

  const answers = {
    /** The choices for the next dialogs. Null cancels a dialog. */
    folder: null as string | null,
    files: null as string[] | null,
    /** Printing waits for this promise. */
    printer: Promise.resolve(),
  }
  /** The `fetch` of the program, which a test can replace. */
  const internet = { fetch }
  /** The files and addresses that the program has opened outside its window. */
  const opened: string[] = []
  const desktop = await openDesktop()
  const host = {
    ...desktop.host,
    reveal: (path: string) => void opened.push(path),
    openExternal: async (address: string) => void opened.push(address),
    fetch: ((address, options) => internet.fetch(address, options)) as typeof fetch,
    secrets: SECRETS,
    // A home folder of its own, so that the tests never touch the settings of real AI apps on this computer.
    homeDir: home,
    appDataDir: home,
    localAppDataDir: home,
    claudeConfigPaths: undefined,
    chooseFolder: async () => answers.folder,
    chooseFiles: async () => answers.files,
    renderPdf: async (html: string) => {
      await answers.printer
      return desktop.host.renderPdf(html)
    },
  }
  const { window, quit } = await start({ ...desktop, host })
  const { frame, page } = window

  /** Waits until `finder` finds something in the page. After a timeout it saves a picture of the window. */
  async function find(what: string, finder: (words: string, nth: number) => Element | undefined, nth = 0) {
    const end = Date.now() + PATIENCE.timeout
    for (;;) {
      try {
        const found = await frame.waitForFunction(finder, PATIENCE, what, nth)
        return found as ElementHandle<HTMLElement>
      } catch (failure) {
        // Another company begins with a new page. Whoever looked for something in the old one looks again.
        if (!(failure instanceof TimeoutError) && Date.now() < end) continue
        const picture = join(mkdtempSync(join(tmpdir(), 'orvane-viziv-')), 'window.png')
        await page.screenshot({ path: picture })
        throw new Error(`Waited in vain for “${what}” (${finder.name}). The window’s picture: ${picture}`, {
          cause: failure,
        })
      }
    }
  }

  /** Finds an element and uses it, and does so again if it was redrawn in between. */
  async function use(
    what: string,
    finder: (words: string, nth: number) => Element | undefined,
    nth: number | undefined,
    deed: (element: ElementHandle<HTMLElement>) => Promise<void>,
  ): Promise<void> {
    const end = Date.now() + PATIENCE.timeout
    for (;;) {
      try {
        return await deed(await find(what, finder, nth))
      } catch (failure) {
        if (!REDRAWN.test(String(failure)) || Date.now() > end) throw failure
      }
    }
  }

  /** Clicks a button, a menu entry or a row with exactly this text. A list draws its rows again once it was scrolled. */
  const click = (words: string, nth?: number) =>
    use(words, bearing, nth, async (element) => {
      if (!(await element.isIntersectingViewport())) {
        await element.scrollIntoView()
        await frame.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))))
      }
      await element.click()
    })

  /** Presses a key, or several at once, such as "Control+J". */
  async function press(keys: string) {
    const names = keys.split('+') as KeyInput[]
    for (const name of names) await page.keyboard.down(name)
    for (const name of names.reverse()) await page.keyboard.up(name)
  }

  /** Runs an operation directly, to fill the books quickly. */
  const ask = <Name extends OperationName>(name: Name, payload?: Payload<Name>) =>
    frame.evaluate((name, payload) => vx.call(name, payload), name as string, payload as unknown) as Promise<
      Answer<Name>
    >

  const program = {
    home,
    /** The folder of the company that the test works in. */
    company: '',
    answers,
    internet,
    opened,
    /** The whole window with the menu bar, for the few tests that need it. */
    page,
    /** The program's page in the window. */
    frame,
    quit,

    ask,

    click,

    /** Fills in the field with this label, and leaves it with the Tab key. */
    fill: (label: string, text: string, nth?: number) =>
      use(label, labelled, nth, async (field) => {
        if (await field.evaluate((element) => element instanceof HTMLSelectElement)) {
          const value = await field.evaluate(
            (element, text) =>
              [...(element as HTMLSelectElement).options].find((option) => option.text === text)?.value,
            text,
          )
          await field.select(value ?? text)
          return
        }
        await field.click()
        await press('Control+A')
        await page.keyboard.press('Backspace')
        await page.keyboard.type(text)
        await page.keyboard.press('Tab')
      }),

    press,

    /** Gives the next test an empty folder for its company, and resets what the last one may have changed. */
    prepare(folder: string) {
      program.company = join(folder, 'Harbour Bakery')
      mkdirSync(program.company, { recursive: true })
      Object.assign(answers, { folder: program.company, files: null, printer: Promise.resolve() })
      internet.fetch = fetch
      opened.length = 0
    },

    /** Creates the test's company, closes the one before, and waits until the new one is open. */
    async createCompany() {
      if (await ask('company:current')) {
        await ask('company:new')
        // The page asks before it leaves what is half typed.
        const leave = (question: Dialog) => question.accept()
        page.once('dialog', leave)
        await Promise.all([frame.waitForNavigation(), frame.evaluate(() => location.reload()).catch(() => {})])
        page.off('dialog', leave)
      } else await click('Create a company')
      await find('Needs you', showing)
    },

    /** Waits until this text is in the window. */
    sees: (words: string) => find(words, showing),

    /** Waits until this text is no longer in the window. */
    hides: (words: string) => find(words, hiding),

    /** The rows of the table with this label as texts, without the headings. */
    rows: async (label: string) =>
      (await find(label, tabled)).evaluate((table) =>
        [...(table as HTMLTableElement).rows]
          .filter((row) => row.parentElement?.tagName !== 'THEAD' && !row.ariaHidden)
          .map((row) => [...row.cells].map((cell) => cell.innerText.trim())),
      ),
  }
  program.prepare(home)
  return program
}

// These functions run in the page, so they cannot use each other. They are called again until they find something.

/** Waits while the control is at work, as a person does who sees that it is dimmed: it would ignore the click. */
function bearing(words: string, nth: number) {
  const all = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(
      (element) =>
        [element.ariaLabel, element.innerText].includes(words) &&
        element.checkVisibility() &&
        !element.closest('[inert], :disabled'),
    )
  const controls = all('button, a, label, summary, [role]:not([role=dialog])')
  const found = (controls.length ? controls : all('body *').reverse())[nth]
  return found?.closest('[aria-busy=true]') ? undefined : found
}

function labelled(label: string, nth: number) {
  return [...document.querySelectorAll<HTMLInputElement>('input, select, textarea')].filter((field) => {
    const captions = [...(field.labels ?? [])].map((caption) => caption.innerText.split('\n')[0]?.trim())
    const isNamed = [field.ariaLabel, field.placeholder, ...captions].includes(label)
    return isNamed && field.checkVisibility() && !field.closest('[inert]')
  })[nth]
}

function showing(words: string) {
  // On a busy computer a notice may disappear before it is read, so the last one counts even when it is hidden.
  const lastNotice = document.querySelector('#toast')?.textContent ?? ''
  return [document.body.innerText, lastNotice].some((text) => text.includes(words)) ? document.body : undefined
}

function hiding(words: string) {
  return document.body.innerText.includes(words) ? undefined : document.body
}

function tabled(label: string) {
  return [...document.querySelectorAll('table')].find(
    (table) => [table.ariaLabel, table.caption?.innerText].includes(label) && table.checkVisibility(),
  )
}
