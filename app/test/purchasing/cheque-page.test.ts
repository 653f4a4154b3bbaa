import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, normalize } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createApi } from '../../src/api'
import { type ChequeFace, renderChecksHtml } from '../../src/core/purchasing/cheque-book/cheque-page'
import { startBrowser } from '../../src/desktop/browser'
import { createPrinter } from '../../src/desktop/printer'
import { hostWith } from '../host'

const face: ChequeFace = {
  number: 1001,
  date: '2026-03-05',
  payee: 'Ann "A" & Sons',
  amount: 123_456,
  memo: '<i>',
  status: 'to_print',
  words: 'One thousand two hundred thirty-four and 56/100',
  bank: { code: '1000', name: 'Cash in Bank' },
  company: { name: 'Finch & Co', address: '1 Lane\nUnit 7\nOld Fishmarket\nPortland\nUnited States' },
  stub: [{ reference: 'bill #7', date: '2026-02-03', amount: 123_456 }],
}

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'cheques-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('a run is a Letter sheet for each cheque, however far it is moved to fit the printer', async () => {
  const printer = createPrinter(folder)
  const pdf = await printer.renderPdf(renderChecksHtml([face, face], { offsetX: 12, offsetY: 15 }))
  await printer.close()
  expect(
    Buffer.from(pdf)
      .toString('latin1')
      .match(/\/MediaBox \[0 0 612 792\]/g),
  ).toHaveLength(2)
})

test('everything on a cheque stands where the stock and the window of the envelope want it', async () => {
  const browser = await startBrowser(folder, ['--headless=new', '--disable-gpu'])
  const page = await browser.newPage()
  /** Where each part of the cheque is printed: its left, top and right edge in points. */
  const placesOf = async (offsets = {}): Promise<Record<string, number[]>> => {
    await page.setContent(renderChecksHtml([face], offsets))
    return page.evaluate(() =>
      Object.fromEntries(
        [...document.querySelectorAll('.cheque > *')].map((part) => {
          const { left, top, right } = part.getBoundingClientRect()
          return [part.classList[0], [left, top, right].map((px) => Math.round(px * 7.5) / 10)]
        }),
      ),
    )
  }
  const places = await placesOf()
  expect(places).toMatchObject({
    company: [36, 30.2, 396],
    payee: [36, 108, 475.2],
    words: [36, expect.closeTo(145.4, 0), 576],
    signature: [374.4, expect.any(Number), 576],
  })
  expect([places.number, places.date, places.figures].map((place) => place?.slice(1))).toEqual([
    [30.2, 576],
    [68.4, 576],
    [108, 576],
  ])
  const moved = await placesOf({ offsetX: '5', offsetY: 3 })
  for (const [part, [left = 0, top = 0]] of Object.entries(places)) {
    expect(moved[part]?.slice(0, 2), part).toEqual([expect.closeTo(left + 14.2, 0), expect.closeTo(top + 8.5, 0)])
  }
  // The longest date has its place on the stubs, also in the wider letters that a computer without Times has.
  await page.setContent(renderChecksHtml([{ ...face, stub: [{ reference: '7', date: '2026-09-30', amount: 1 }] }]))
  const isCut = (cells: Element[]) => cells.some(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)
  expect(await page.$$eval('.stub tbody td', isCut)).toBe(false)
  await browser.close()
})

/** The text of a page as a person reads it. */
const read = (html: string) =>
  html
    .replace(/<(title|style)>.*?<\/\1>/gs, '')
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ')

test('a cheque and its stubs say who gets what for which bill, with everything from the books escaped', () => {
  const text = read(renderChecksHtml([face], { offsetX: Number.NaN }))
  expect(text).toContain(
    'No. 1001 Date March 5, 2026 Pay to the order of Ann &quot;A&quot; &amp; Sons $ 1,234.56 ' +
      'One thousand two hundred thirty-four and 56/100 Dollars Memo &lt;i&gt; Authorised signature ' +
      'Finch &amp; Co No. 1001 March 5, 2026 Invoice Dated Paid bill #7 February 3, 2026 1,234.56 Total 1,234.56 ' +
      'Remittance advice · Ann &quot;A&quot; &amp; Sons',
  )
  const odd: ChequeFace = { ...face, status: 'void', stub: [], memo: '', date: '2026-02-31' }
  expect(read(renderChecksHtml([odd]))).toMatch(/Date 2026-02-31 .* signature VOID .* Paid — Total 1,234.56/)
})

test('a run is filed by the year and the numbers of its cheques, and two cheque books keep a file each', async () => {
  const shown: string[] = []
  const api = createApi(
    hostWith({
      chooseFolder: async () => folder,
      renderPdf: async (html) => Buffer.from(html),
      reveal: (path) => shown.push(path),
    }),
  )
  await api.call('company:new')
  const make = async (operation: string, payload: object) => (await api.call(operation, payload)) as number
  const vendorId = await make('vendors:create', { name: 'Ben' })
  const write = async (payAccountCode: string) => {
    const lines = [{ accountCode: '6400', amount: 500 }]
    const billId = await make('bills:create', { vendorId, billDate: '2026-03-01', lines, enter: true })
    return api.call('checks:write', { billId, date: '2026-03-02', payAccountCode })
  }
  for (const bank of ['1000', '1000']) await write(bank)
  const print = (ids: number[], open?: boolean) => api.call('checks:print', { ids, open })
  await expect(print([])).rejects.toThrow('Say which cheques to print')
  await expect(print([9])).rejects.toThrow('No cheque 9')
  const relPath = normalize('Checks/2026/checks-1001-1002.pdf')
  // A cheque that is named twice is printed once, since a bank would pay both sheets.
  expect(await print([1, 2, 1])).toEqual({ relPath, count: 2 })
  expect(readFileSync(join(folder, relPath), 'utf8').match(/class="sheet"/g)).toHaveLength(2)
  expect(shown).toEqual([join(folder, relPath)])

  await write('1010')
  expect(await print([3], false)).toMatchObject({ relPath: expect.stringMatching(/checks-1001-1001-\d+\.pdf$/) })
  expect(shown).toHaveLength(1)
  api.closeCompany()
})
