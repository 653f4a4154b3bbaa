import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type AppWindow, type Desktop, openDesktop } from '../../src/desktop'
import { keepWindow } from '../../src/desktop/window-keys'
import { installBridge } from '../../src/main/bridge'

const home = mkdtempSync(join(tmpdir(), 'orvane-desktop-'))
const page = join(home, 'page.html')
writeFileSync(
  page,
  `<!doctype html><meta http-equiv="Content-Security-Policy" content="script-src 'self'">
  <input value="words"><a href="https://example.com">away</a><script src="page.js"></script>`,
)
writeFileSync(
  join(home, 'page.js'),
  'globals = Object.getOwnPropertyNames(window); given = 0; vx.onMenu("go", () => given++)',
)

declare const globals: string[]
declare const given: number

const entries = Array.from({ length: 40_000 }, (_, id) => ({ id, memo: `Entry “${id}” of a long register` }))
const answers: Record<string, (payload: unknown) => unknown> = {
  echo: (data) => ({ ok: true, data }),
  register: () => ({ ok: true, data: entries }),
  refuse: () => ({ ok: false, error: 'Sign in first.', needsSignIn: true }),
  fail: () => {
    throw new Error('The network is gone.')
  },
}

let desktop: Desktop
let window: AppWindow

beforeAll(async () => {
  process.env.ORVANE_SETTINGS = join(home, 'settings')
  desktop = openDesktop()
  window = await desktop.openWindow({
    title: 'Test',
    page,
    background: 'white',
    size: { width: 5000, height: 4000 },
    minSize: { width: 980, height: 640 },
    menu: [
      { title: 'File', items: [{ label: 'Go', accelerator: 'Ctrl+R', run: () => window.send('go') }] },
      { title: 'Edit', items: [{ role: 'selectAll' }, { role: 'cut' }, { role: 'reload' }] },
    ],
    bridge: installBridge,
    answer: async (name, payload) => answers[name]?.(payload),
  })
})
afterAll(async () => {
  await desktop.close()
  rmSync(home, { recursive: true, force: true })
})

const field = () => window.frame.$eval('input', (input) => input.value)

test('the page asks through its bridge, and has nothing else of the machine', async () => {
  const asked = await window.frame.evaluate(async () => {
    const failure = ({ name, message, needsSignIn }: Error & { needsSignIn?: boolean }) => [
      name,
      message,
      needsSignIn === true,
    ]
    return {
      echoes: await Promise.all([{ a: 'ü' }, {}, { a: null }].map((payload) => vx.call('echo', payload))),
      rows: ((await vx.call('register')) as unknown[]).length,
      refusal: await vx.call('refuse').catch(failure),
      failure: await vx.call('fail').catch(failure),
    }
  })
  expect(asked).toEqual({
    echoes: [{ a: 'ü' }, {}, { a: null }],
    rows: entries.length,
    refusal: ['BridgeError', 'Sign in first.', true],
    failure: ['Error', 'The network is gone.', false],
  })

  const ordinary = await window.page.browser().newPage()
  await ordinary.goto(`${pathToFileURL(page)}`)
  const usual = await ordinary.evaluate(() => globals)
  await ordinary.close()
  const added = (await window.frame.evaluate(() => globals)).filter((name) => !usual.includes(name))
  expect(added.filter((name) => !/puppeteer|ariaQuery/.test(name))).toEqual(['vx'])
})

test('a window that is larger than its screen opens wholly in sight', async () => {
  const corners = await window.page.evaluate(() => ({
    first: [screenX, screenY],
    last: [screenX + outerWidth <= screen.availWidth, screenY + outerHeight <= screen.availHeight],
  }))
  expect(corners).toEqual({ first: [0, 0], last: [true, true] })
})

test('no packet leaves the page', async () => {
  const socket = createSocket('udp4').bind(0, '127.0.0.1')
  const caught = vi.fn()
  socket.on('message', caught)
  await once(socket, 'listening')
  await window.frame.evaluate(async (port) => {
    const connection = new RTCPeerConnection({ iceServers: [{ urls: `stun:127.0.0.1:${port}` }] })
    connection.createDataChannel('out')
    await connection.setLocalDescription()
    while (connection.iceGatheringState !== 'complete') await new Promise((resolve) => setTimeout(resolve, 20))
  }, socket.address().port)
  expect(caught).not.toHaveBeenCalled()
  socket.close()
})

test('menu entries answer to their keys and to the keyboard alone, and edit the field that had the focus', async () => {
  const { frame, page } = window
  const press = async (...keys: Parameters<typeof page.keyboard.press>[0][]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await frame.focus('input')
  await page.keyboard.down('Control')
  await press('KeyR')
  await page.keyboard.up('Control')
  await frame.waitForFunction(() => given === 1)

  await press('F10')
  await page.waitForSelector('[role=menubar] button:focus')
  await press('ArrowDown', 'Enter')
  await frame.waitForFunction(() => given === 2)

  for (const entry of ['Select All', 'Cut']) {
    await page.click('::-p-aria([name="Edit"][role="menuitem"])')
    await page.click(`::-p-aria([name="${entry}"][role="menuitem"])`)
    await frame.waitForFunction(() => document.activeElement?.tagName === 'INPUT')
  }
  await expect.poll(field).toBe('')
})

test('the keys that would open something of the browser do nothing, and those that edit a text still do', async () => {
  const kept = (keys: string[], where: Pick<Page, 'evaluate'> = window.frame) =>
    where.evaluate(
      (keys) =>
        keys.filter((written) => {
          const [key = '', ...held] = written.split('+').reverse()
          const [ctrlKey, shiftKey, metaKey] = ['Control', 'Shift', 'Meta'].map((name) => held.includes(name))
          const event = new KeyboardEvent('keydown', { key, ctrlKey, shiftKey, metaKey, cancelable: true })
          return document.body.dispatchEvent(event)
        }),
      keys,
    )
  expect(await kept(['F1', 'Shift+Escape', 'Control+Shift+Delete', 'Control+f', 'Control+s', 'Control+F5'])).toEqual([])
  const editing = ['Escape', 'Delete', 'Control+Delete', 'Control+c', 'Control+Shift+z', 'Control+ArrowLeft']
  expect(await kept(editing)).toEqual(editing)

  const mac = await window.page.browser().newPage()
  await mac.evaluate(`(${keepWindow})([], true, () => {})`)
  expect(await kept(['Meta+,', 'Meta+t', 'Meta+c', 'Meta+h', 'Control+f'], mac)).toEqual([
    'Meta+c',
    'Meta+h',
    'Control+f',
  ])
  await mac.close()
})

test('the window stays on the program’s page, which has its bridge again after a reload', async () => {
  const { frame, page } = window
  await frame.click('a')
  await frame.evaluate(() => void open('https://example.com'))
  await frame.evaluate(() => location.assign('https://example.com'))
  await frame.evaluate(() => top?.location.assign('about:blank')).catch(() => {})
  expect(await frame.evaluate(() => vx.call('echo', { still: 'here' }))).toEqual({ still: 'here' })

  await frame.evaluate(() => document.body.replaceChildren())
  await page.keyboard.press('F5')
  await frame.waitForSelector('input')
  expect(await frame.evaluate(() => vx.call('echo', { here: 'again' }))).toEqual({ here: 'again' })
})

test('one settings folder serves one running program, and closing it ends its browser', async () => {
  expect(openDesktop).toThrow('Orvane Viziv is already open on this computer.')
  const browser = window.page.browser().process()
  await window.page.close()
  await window.closed
  await desktop.close()
  expect(browser?.exitCode ?? browser?.signalCode).not.toBeNull()
  desktop = openDesktop()
})
