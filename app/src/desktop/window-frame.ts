/** The outer document of the window: the menu bar, and below it a frame with the program's page. */
import { html } from '../core/html'
import type { DrawnMenu } from './menu'
import type { WindowEvent } from './window-keys'

/** The program's icon. */
const ICON = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40">
  <circle cx="20" cy="20" r="18.6" fill="#22375f" stroke="#d8a94a" stroke-width="1.8"/>
  <path d="M10.4 11.4h4.7L20 22.6v7.8z" fill="#f1f4fb"/>
  <path d="M29.6 11.4h-4.7L20 22.6v7.8z" fill="#d8a94a"/>
</svg>`

export const frameHtml = (title: string, background: string): string =>
  html`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${title}</title>
<link rel="icon" href="data:image/svg+xml,${encodeURIComponent(ICON)}">
<style>
  :root {
    color-scheme: light dark;
    --bar: light-dark(#eef0f4, #161b26);
    --panel: light-dark(#ffffff, #1f2532);
    --ink: light-dark(#23262d, #e6e8ec);
    --muted: light-dark(#646b78, #9aa1ae);
    --rule: light-dark(#d8dce4, #323a4a);
    --hover: light-dark(#dde1e9, #2c3445);
    font: 13px/1 system-ui, 'Segoe UI', sans-serif;
  }
  body {
    display: grid;
    grid-template-rows: auto 1fr;
    height: 100vh;
    margin: 0;
    overflow: hidden;
    color: var(--ink);
    background: ${background};
    user-select: none;
  }
  iframe { width: 100%; height: 100%; border: 0; }
  .menu-open iframe { pointer-events: none; }
  [role='menubar'] { display: flex; padding: 2px 6px; background: var(--bar); border-bottom: 1px solid var(--rule); }
  button {
    font: inherit;
    color: inherit;
    background: none;
    border: 0;
    border-radius: 5px;
    padding: 6px 10px;
    outline-offset: -2px;
  }
  [role='menubar'] > div { position: relative; }
  [role='menu'] {
    position: absolute;
    z-index: 1;
    top: calc(100% + 2px);
    left: 0;
    min-width: 230px;
    padding: 5px;
    background: var(--panel);
    border: 1px solid var(--rule);
    border-radius: 8px;
    box-shadow: 0 10px 30px rgb(0 0 0 / 0.22);
  }
  [role='menu'] button { display: flex; gap: 32px; width: 100%; padding: 7px 10px; white-space: nowrap; }
  [role='menu'] button span { margin-left: auto; color: var(--muted); }
  button:hover, button:focus, button[aria-expanded='true'] { background: var(--hover); outline: 0; }
  button:focus-visible { outline: 2px solid light-dark(#4a6fa5, #8fb0de); }
  hr { margin: 5px 8px; border: 0; border-top: 1px solid var(--rule); }
</style>
<body></body>
</html>`.text

/** Runs in the outer document: draws the menu bar, and loads the program's page below it. */
export function drawFrame(menus: DrawnMenu[], pageUrl: string, isMac: boolean, tell: (event: WindowEvent) => void) {
  const bar = document.createElement('div')
  bar.setAttribute('role', 'menubar')
  const frame = document.createElement('iframe')
  frame.title = document.title
  // The permissions for popups and for navigating the whole window are left out on purpose.
  frame.sandbox.add('allow-scripts', 'allow-same-origin', 'allow-forms', 'allow-modals', 'allow-downloads')
  frame.src = pageUrl

  const titles = menus.map((menu) => {
    const place = document.createElement('div')
    const title = button(menu.title)
    title.setAttribute('aria-haspopup', 'menu')
    title.setAttribute('aria-expanded', 'false')
    const list = document.createElement('div')
    list.setAttribute('role', 'menu')
    list.setAttribute('aria-label', menu.title)
    list.hidden = true
    list.append(...menu.items.map((item) => (item === 'separator' ? document.createElement('hr') : entry(item))))
    place.append(title, list)
    title.addEventListener('mousedown', () => (isOpen(title) ? leave() : open(title)))
    // A click without a mouse comes from Enter, Space or assistive technology.
    title.addEventListener('click', (event) => event.detail === 0 && open(title, 'first'))
    title.addEventListener('mouseenter', () => titles.some(isOpen) && open(title))
    return title
  })

  function button(label: string) {
    const made = document.createElement('button')
    made.setAttribute('role', 'menuitem')
    made.tabIndex = -1
    made.textContent = label
    return made
  }

  function entry({ id, label, keys }: { id: number; label: string; keys?: string }) {
    const made = button(label)
    if (keys) {
      const hint = document.createElement('span')
      hint.textContent = isMac ? keys.replace('Control+', '⌃').replace('Ctrl+', '⌘').replace('Shift+', '⇧') : keys
      hint.ariaHidden = 'true'
      made.append(hint)
      made.setAttribute('aria-keyshortcuts', isMac ? keys.replace('Ctrl', 'Meta') : keys.replace('Ctrl', 'Control'))
    }
    made.addEventListener('mouseenter', () => made.focus())
    made.addEventListener('click', () => {
      leave()
      tell({ run: id })
    })
    return made
  }

  const isOpen = (title: Element) => title.ariaExpanded === 'true'
  const entriesOf = (title: Element) => [...(title.nextElementSibling?.querySelectorAll('button') ?? [])]

  function open(title: HTMLButtonElement, focused?: 'first' | 'last') {
    close()
    title.ariaExpanded = 'true'
    ;(title.nextElementSibling as HTMLElement).hidden = false
    document.body.classList.add('menu-open')
    const target = focused && entriesOf(title).at(focused === 'first' ? 0 : -1)
    ;(target || title).focus()
  }

  function close() {
    for (const title of titles.filter(isOpen)) {
      title.ariaExpanded = 'false'
      ;(title.nextElementSibling as HTMLElement).hidden = true
    }
    document.body.classList.remove('menu-open')
  }

  /** Closes the menus, and focuses the title of the one that was open. */
  function shut(title: HTMLButtonElement) {
    close()
    title.focus()
  }

  /** Closes the menus, and returns the focus to the page. */
  function leave() {
    close()
    frame.focus()
  }

  bar.addEventListener('keydown', (event) => {
    const focused = document.activeElement as HTMLButtonElement
    const current = titles.find((title) => title.parentElement?.contains(focused))
    if (!current) return
    const step = (list: HTMLButtonElement[], by: number) =>
      list[(list.indexOf(focused) + by + list.length) % list.length]
    const entries = entriesOf(current)
    const neighbour = (by: number) => titles[(titles.indexOf(current) + by + titles.length) % titles.length] ?? current
    const go = (title: HTMLButtonElement) => (isOpen(current) ? open(title, 'first') : title.focus())
    const inList = focused !== current

    if (event.key === 'Escape') inList ? shut(current) : leave()
    else if (event.key === 'Tab') leave()
    else if (event.key === 'ArrowRight') go(neighbour(1))
    else if (event.key === 'ArrowLeft') go(neighbour(-1))
    else if (event.key === 'ArrowDown') inList ? step(entries, 1)?.focus() : open(current, 'first')
    else if (event.key === 'ArrowUp') inList ? step(entries, -1)?.focus() : open(current, 'last')
    else if (event.key === 'Home') (inList ? entries : titles)[0]?.focus()
    else if (event.key === 'End') (inList ? entries : titles).at(-1)?.focus()
    else if (/^\S$/.test(event.key)) {
      const list = inList || isOpen(current) ? entries : titles
      const after = list.indexOf(focused) + 1
      const starting = [...list.slice(after), ...list.slice(0, after)].find((item) =>
        item.textContent?.toLowerCase().startsWith(event.key.toLowerCase()),
      )
      starting?.focus()
    } else return
    event.preventDefault()
  })

  document.addEventListener('mousedown', (event) => {
    if (!bar.contains(event.target as Node)) leave()
    event.preventDefault()
  })
  addEventListener('blur', close)
  addEventListener('focus', () => document.activeElement === document.body && frame.focus())
  addEventListener('resize', () => tell({ resized: { width: outerWidth, height: outerHeight } }))

  bar.append(...titles.map((title) => title.parentElement as HTMLElement))
  document.body.append(bar, frame)
  frame.focus()
}

/** Runs in the outer document: opens the menu at a place. With null it focuses the menu bar, or leaves it again. */
export function goToMenu(place: number | null) {
  const titles = [...document.querySelectorAll<HTMLElement>('[aria-haspopup]')]
  if (place !== null) titles[place]?.click()
  else if (document.activeElement?.closest('[role=menubar]')) document.querySelector('iframe')?.focus()
  else titles[0]?.focus()
}

/** Runs in the outer document: sets "light" or "dark". Anything else follows the system. */
export function setTheme(theme: string) {
  document.documentElement.style.colorScheme = theme === 'light' || theme === 'dark' ? theme : ''
}

/** Runs in the outer document: makes the window ignore mouse and keyboard, or use them again. */
export function setResting(isResting: boolean) {
  document.body.inert = isResting
  if (!isResting) document.querySelector('iframe')?.focus()
}
