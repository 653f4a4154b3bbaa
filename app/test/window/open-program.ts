/** Opens the program in a real window, and clicks, types and reads in it as a person does. */
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ElementHandle, KeyInput } from 'puppeteer-core'
import type { Answer, OperationName, Payload } from '../../src/api'
import { openDesktop } from '../../src/desktop'
import { SECRETS } from '../host'

/** The built program, as `npm start` runs it. */
const { start }: typeof import('../../src/main') = await import(new URL('../../dist/main.js', import.meta.url).href)

/** Asked by the clock: a window that lies behind another draws no frames to wait for. */
const PATIENCE = { timeout: 25_000, polling: 20 }

export type Program = Awaited<ReturnType<typeof openProgram>>

/** Opens the program with its settings and its companies in a folder of the test's own. */
export async function openProgram(home: string) {
  process.env.ORVANE_SETTINGS = join(home, 'settings')
  const company = join(home, 'Harbour Bakery')
  mkdirSync(company, { recursive: true })

  const answers = {
    /** The folder and the files that a person would choose in the next dialog; null cancels it. */
    folder: company as string | null,
    files: null as string[] | null,
    /** What a page waits for before it is printed. */
    printer: Promise.resolve(),
  }
  /** The internet, as far as a test has one. */
  const internet = { fetch }
  /** The files and addresses that a person would now see opened by their own program. */
  const opened: string[] = []
  const desktop = await openDesktop()
  const host = {
    ...desktop.host,
    reveal: (path: string) => void opened.push(path),
    openExternal: async (address: string) => void opened.push(address),
    fetch: ((address, options) => internet.fetch(address, options)) as typeof fetch,
    secrets: SECRETS,
    // The AI apps that are really on this computer keep their settings.
    ...{ homeDir: home, appDataDir: home, localAppDataDir: home, claudeConfigPaths: undefined },
    chooseFolder: async () => answers.folder,
    chooseFiles: async () => answers.files,
    renderPdf: async (html: string) => {
      await answers.printer
      return desktop.host.renderPdf(html)
    },
  }
  const { window, quit } = await start({ ...desktop, host })
  const { frame, page } = window

  /** Waits until the page shows what the finder looks for. */
  async function find(what: string, finder: (words: string, nth: number) => Element | undefined, nth = 0) {
    try {
      const found = await frame.waitForFunction(finder, PATIENCE, what, nth)
      return found as ElementHandle<HTMLElement>
    } catch {
      const picture = join(mkdtempSync(join(tmpdir(), 'orvane-viziv-')), 'window.png')
      await page.screenshot({ path: picture })
      throw new Error(`Waited in vain for “${what}” (${finder.name}). The window’s picture: ${picture}`)
    }
  }

  /** Presses what bears these words: a button, a menu's entry, a row of a list. */
  async function click(words: string, nth?: number): Promise<void> {
    try {
      await (await find(words, bearing, nth)).click()
    } catch (failure) {
      // It was drawn anew between the look and the press.
      if (!String(failure).includes('detached')) throw failure
      await click(words, nth)
    }
  }

  /** Presses a key, or several together: "Enter", "Control+J". */
  async function press(keys: string) {
    const names = keys.split('+') as KeyInput[]
    for (const name of names) await page.keyboard.down(name)
    for (const name of names.reverse()) await page.keyboard.up(name)
  }

  return {
    home,
    company,
    answers,
    internet,
    opened,
    /** The whole window, menu bar included, for the rare test that needs more than what stands here. */
    page,
    /** The program's page within it. */
    frame,
    quit,

    /** Asks for an operation as the program's page does, to fill the books without a hundred clicks. */
    ask: <Name extends OperationName>(name: Name, payload?: Payload<Name>) =>
      frame.evaluate((name, payload) => vx.call(name, payload), name as string, payload as unknown) as Promise<
        Answer<Name>
      >,

    click,

    /** Fills in the field with this label, and leaves it, as the Tab key does. */
    async fill(label: string, text: string, nth?: number) {
      const field = await find(label, labelled, nth)
      if (await field.evaluate((element) => element instanceof HTMLSelectElement)) {
        const value = await field.evaluate(
          (element, text) => [...(element as HTMLSelectElement).options].find((option) => option.text === text)?.value,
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
    },

    press,

    /** Makes the company that the tests work in, and waits until its books are open. */
    async createCompany() {
      await (await find('Create a company', bearing)).click()
      await find('Needs you', showing)
    },

    /** Waits until these words stand in the window. */
    sees: (words: string) => find(words, showing),

    /** Waits until these words stand nowhere in the window. */
    hides: (words: string) => find(words, hiding),

    /** What the table with this label shows: its rows, without the headings, as texts. */
    rows: async (label: string) =>
      (await find(label, tabled)).evaluate((table) =>
        [...(table as HTMLTableElement).rows]
          .filter((row) => row.parentElement?.tagName !== 'THEAD' && !row.ariaHidden)
          .map((row) => [...row.cells].map((cell) => cell.innerText.trim())),
      ),
  }
}

// These run in the page, each alone, and are asked again until they find something.

function bearing(words: string, nth: number) {
  const all = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(
      (element) =>
        [element.ariaLabel, element.innerText].includes(words) &&
        element.checkVisibility() &&
        !element.closest('[inert], :disabled'),
    )
  const controls = all('button, a, label, summary, [role]:not([role=dialog])')
  return (controls.length ? controls : all('body *').reverse())[nth]
}

function labelled(label: string, nth: number) {
  return [...document.querySelectorAll<HTMLInputElement>('input, select, textarea')].filter((field) => {
    const captions = [...(field.labels ?? [])].map((caption) => caption.innerText.split('\n')[0]?.trim())
    const isNamed = [field.ariaLabel, field.placeholder, ...captions].includes(label)
    return isNamed && field.checkVisibility() && !field.closest('[inert]')
  })[nth]
}

function showing(words: string) {
  // A notice goes by itself after a while. On a busy machine that can be before anybody has looked.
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
