/** The company menu under the company's name, with the row of themes. */
import { api } from './bridge'
import { $, $$, need } from './dom'
import { type Actions, actions } from './screens'

const ITEMS: Record<string, keyof Actions> = {
  letterhead: 'letterheadForm',
  'back-up': 'runBackup',
  share: 'shareForm',
  sharing: 'sharingForm',
  people: 'peopleForm',
  assistant: 'assistantForm',
  connections: 'connectionsForm',
}

export function closeCoMenu(): void {
  const menu = need('#coMenu')
  const button = need('#coMenuBtn')
  // The keyboard must not be left in what vanishes, nor a dialog give it back there.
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
  // Before the item's own action runs.
  const closeOnItem = ({ target }: Event) => (target as Element).closest('.menu-item') && closeCoMenu()
  menu.addEventListener('click', closeOnItem, { capture: true })
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') closeCoMenu()
  })
  menu.addEventListener('keydown', moveInMenu)
  need('[data-act="reveal"]', menu).addEventListener('click', () => api('company:reveal'))
  for (const [act, name] of Object.entries(ITEMS)) {
    need(`[data-act="${act}"]`, menu).addEventListener('click', actions[name] as () => void)
  }
}

/** Shows the items that are the owner's alone. */
export function offerToOwner(isOwner: boolean): void {
  for (const item of $$('#coMenu [data-owner]')) item.hidden = !isOwner
}

function moveInMenu(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step) return
  event.preventDefault()
  const items = $$('.menu-item:not([hidden])', need('#coMenu'))
  const at = items.indexOf(document.activeElement as HTMLElement)
  items.at((at + step) % items.length)?.focus()
}

/** 'light' and 'dark' hold whatever the system prefers; any other word follows the system. */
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
