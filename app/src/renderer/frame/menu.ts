/** The menu under the company's name, with the choice of a theme. */

import { actions } from '../screens'
import { api } from './bridge'
import { $, $$, need } from './dom'
import { moveAmong } from './keyboard'
import { mayPress, type Offer, offer, opens } from './rights'

/** What each item of the menu does. */
const items = (): Record<string, Offer> => ({
  reveal: offer('company:reveal', () => api('company:reveal')),
  letterhead: opens(actions.letterheadForm),
  'back-up': opens(actions.runBackup),
  share: opens(actions.shareForm),
  sharing: opens(actions.sharingForm),
  people: opens(actions.peopleForm),
  assistant: opens(actions.assistantForm),
  connections: opens(actions.connectionsForm),
})

export function closeCoMenu(): void {
  const menu = need('#coMenu')
  const button = need('#coMenuBtn')
  // The focus moves to the button first: it must not stay in the hidden menu, nor return there when a dialog closes.
  if (menu.contains(document.activeElement)) button.focus()
  menu.hidden = true
  button.ariaExpanded = 'false'
}

export function wireCoMenu(): void {
  const menu = need('#coMenu')
  const button = need('#coMenuBtn')
  button.addEventListener('click', (event) => {
    event.stopPropagation()
    menu.hidden = !menu.hidden
    button.ariaExpanded = String(!menu.hidden)
    if (!menu.hidden) $('.menu-item:not([hidden])', menu)?.focus()
  })
  document.addEventListener('click', ({ target }) => {
    if (!menu.contains(target as Element)) closeCoMenu()
  })
  // In the capture phase, so that the menu closes before the item's own action runs.
  const closeOnItem = ({ target }: Event) => (target as Element).closest('.menu-item') && closeCoMenu()
  menu.addEventListener('click', closeOnItem, { capture: true })
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') closeCoMenu()
  })
  menu.addEventListener('keydown', (event) => moveAmong($$('.menu-item:not([hidden])', menu), event))
  for (const [act, offered] of Object.entries(items())) {
    const item = need(`[data-act="${act}"]`, menu)
    item.addEventListener('click', () => offered(item))
  }
}

/**
 * Shows the items that the person may use. Until somebody has signed in, only those that do not need the books are
 * shown.
 */
export function drawCoMenu(isSomebodyHere: boolean): void {
  for (const [act, offered] of Object.entries(items())) {
    const item = need(`#coMenu [data-act="${act}"]`)
    const needsBooks = !offered.comesTo?.startsWith('host:')
    item.hidden = (needsBooks && !isSomebodyHere) || !mayPress(offered)
    item.dataset.comesTo = String(offered.comesTo)
  }
}

/** Applies "light" or "dark". Any other value follows the system. */
function applyTheme(theme: string): void {
  const root = document.documentElement
  if (theme === 'light' || theme === 'dark') root.dataset.theme = theme
  else delete root.dataset.theme
  for (const button of $$('#themeRow [data-theme]')) {
    const isChosen = button.dataset.theme === theme
    button.classList.toggle('on', isChosen)
    button.ariaPressed = String(isChosen)
  }
}

export async function wireThemes(): Promise<void> {
  for (const button of $$('#themeRow [data-theme]')) {
    button.addEventListener('click', async () => {
      applyTheme((await api('app:theme', { theme: button.dataset.theme })).theme)
    })
  }
  try {
    applyTheme((await api('app:theme')).theme)
  } catch {
    applyTheme('system')
  }
}
