/** Handles keys in the window before the browser does, and reports events to the program. */

/** An event that a document in the window reports. */
export type WindowEvent =
  | { run: number }
  /** Opens the menu at this place; null goes to the menu bar itself. */
  | { menuTitle: number | null }
  | { theme: string }
  | { resized: { width: number; height: number } }

/** Keys that work wherever the focus is, and the event that they cause. */
export interface Shortcut {
  keys: string
  event: WindowEvent
}

/**
 * Runs in every document of the window, separate from the page's scripts. It handles the menu's shortcuts first, and
 * switches off the browser's own: its other shortcuts, its context menu, and ways to leave the program's page.
 */
export function keepWindow(shortcuts: Shortcut[], isMac: boolean, tell: (event: WindowEvent) => void) {
  /** The pressed keys as a menu writes them, such as "Ctrl+Shift+N". */
  function written(event: KeyboardEvent): string {
    const isLetter = /^Key[A-Z]$/.test(event.code)
    // On a keyboard without Latin letters, the position of the key counts.
    const key = isLetter && !/^[a-z]$/i.test(event.key) ? event.code.slice(3) : event.key === '=' ? '+' : event.key
    return [
      (isMac ? event.metaKey : event.ctrlKey) && 'Ctrl',
      event.altKey && 'Alt',
      event.shiftKey && isLetter && 'Shift',
      key.length === 1 ? key.toUpperCase() : key,
    ]
      .filter(Boolean)
      .join('+')
  }

  let isAltAlone = false
  const onKeyDown = (event: KeyboardEvent) => {
    isAltAlone = event.key === 'Alt' && !event.ctrlKey && !event.shiftKey && !isMac
    const keys = written(event)
    const shortcut = shortcuts.find((shortcut) => shortcut.keys === keys)
    if (!shortcut) return
    if (!event.repeat && !document.body.inert) tell(shortcut.event)
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const onKeyUp = (event: KeyboardEvent) => {
    if (event.key !== 'Alt') return
    if (isAltAlone) tell({ menuTitle: null })
    isAltAlone = false
    event.preventDefault()
  }
  addEventListener('keydown', onKeyDown, true)
  addEventListener('keyup', onKeyUp, true)
  addEventListener('mousedown', () => (isAltAlone = false), true)

  // Letters that keep their usual function: editing, and on a Mac also hiding (H) and minimising (M).
  const passed = isMac ? /^[achmvxyz]$/i : /^[acvxyz]$/i
  /** Whether the browser would open something of its own, such as its search, settings or task manager. */
  function isBrowserKey({ key, shiftKey, ctrlKey, metaKey }: KeyboardEvent): boolean {
    if (/^F(1|3|7|12)$|^Browser/.test(key) || (shiftKey && key === 'Escape')) return true
    // On a Mac, Ctrl and Command together belong to the system: with F they fill the screen.
    if (isMac ? !metaKey || ctrlKey : !ctrlKey) return false
    const isPassed = (shiftKey ? /^[vz]$/i : passed).test(key)
    const opensSettings = isMac && key === ','
    return (/^[a-z]$/i.test(key) && !isPassed) || opensSettings || key === 'F5' || (shiftKey && key === 'Delete')
  }
  addEventListener('keydown', (event) => isBrowserKey(event) && event.preventDefault(), true)
  const editable = (target: EventTarget | null) =>
    target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null
  addEventListener('contextmenu', (event) => {
    if (!editable(event.target)) event.preventDefault()
  })
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || editable(event.target)) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })
  }

  const isProgramPage = window.parent === window.top && window !== window.top
  if (!isProgramPage) return
  const tellTheme = () => tell({ theme: document.documentElement.dataset.theme ?? '' })
  addEventListener('DOMContentLoaded', tellTheme)
  new MutationObserver(tellTheme).observe(document, { subtree: true, attributeFilter: ['data-theme'] })

  // When a menu takes the focus, remembers the page's field, and focuses it again once the page has the focus back.
  let leaving: EventTarget | null = null
  let left: EventTarget | null = null
  addEventListener('focusout', ({ target }) => {
    leaving = target
    setTimeout(() => (leaving = null))
  })
  addEventListener('blur', () => (left = leaving))
  addEventListener('focus', () => left instanceof HTMLElement && left.focus())

  window.navigation?.addEventListener('navigate', (event) => {
    if (!event.hashChange && event.navigationType !== 'reload') event.preventDefault()
  })
}
