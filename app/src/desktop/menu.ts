/** Prepares the application menu for drawing in the window. */
import type { Menu, MenuRole } from './contract'
import { ROLES } from './roles'
import type { Shortcut } from './window-keys'

/** A menu as plain data for the window. Each entry has a number, which the window reports when it is chosen. */
export interface DrawnMenu {
  title: string
  items: (DrawnItem | 'separator')[]
}

interface DrawnItem {
  id: number
  label: string
  keys?: string
}

/** Numbers the menu entries. Gives the menus for drawing, their keyboard shortcuts, and the function of each number. */
export function layOutMenus(menus: Menu[], play: (role: MenuRole) => void) {
  const actions: (() => void)[] = []
  const shortcuts: Shortcut[] = [{ keys: 'F10', event: { menuTitle: null } }]

  const number = (label: string, keys: string | undefined, isNative: boolean, run: () => void): DrawnItem => {
    const id = actions.push(run) - 1
    if (keys && !isNative) shortcuts.push({ keys, event: { run: id } })
    return { id, label, keys }
  }
  const drawn: DrawnMenu[] = menus.map(({ title, items }) => ({
    title,
    items: items.map((item) => {
      if (item === 'separator') return item
      if (!('role' in item)) return number(item.label, item.accelerator, false, item.run)
      const { label, keys, isNative = false } = ROLES[item.role]
      return number(label, keys, isNative, () => play(item.role))
    }),
  }))
  if (process.platform === 'darwin') {
    // On a Mac, Quit belongs to the browser's own menu, which would ask to hold the keys down first. So this program
    // takes it.
    shortcuts.push({ keys: ROLES.quit.keys, event: { run: actions.push(() => play('quit')) - 1 } })
  } else {
    // Alt and a letter open the first menu that begins with it.
    shortcuts.push(...menus.map(({ title }, place) => ({ keys: `Alt+${title[0]}`, event: { menuTitle: place } })))
  }
  return { drawn, shortcuts, actions }
}
