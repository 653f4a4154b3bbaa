/** Prints HTML pages to PDF. */
import type { Browser } from 'puppeteer-core'
import { startBrowser } from './browser'

/** A printer is a hidden browser, which starts at the first need and then stays warm. */
export function createPrinter(profile: string) {
  let starting: Promise<Browser> | undefined

  function browser(): Promise<Browser> {
    starting ??= startBrowser(profile, ['--headless=new', '--disable-gpu']).then((started) => {
      started.once('disconnected', () => (starting = undefined))
      return started
    })
    starting.catch(() => (starting = undefined))
    return starting
  }

  return {
    async renderPdf(html: string): Promise<Uint8Array> {
      const page = await (await browser()).newPage()
      try {
        await page.setOfflineMode(true)
        await page.setContent(html)
        return await page.pdf({ format: 'letter', printBackground: true, preferCSSPageSize: true })
      } finally {
        await page.close()
      }
    },
    async close() {
      await (await starting?.catch(() => undefined))?.close()
    },
  }
}
