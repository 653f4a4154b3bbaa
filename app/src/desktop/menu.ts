/** The application menu, made ready for the window to draw. */
import type { Menu, MenuRole } from './contract'
import { ROLES } from './roles'
import type { Shortcut } from './window-keys'

/** A menu as the window draws it: plain data, in which an entry is known by its number. */
export interface DrawnMenu {
  title: string
  items: (DrawnItem | 'separator')[]
}

export interface DrawnItem {
  id: number
  label: string
  keys?: string
}

/** Numbers the entries of the menus; gives them for drawing, and beside them their keys and what each one does. */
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
    // A Mac keeps this in a menu of its own, which is the browser's: that would first ask for a longer press.
    shortcuts.push({ keys: ROLES.quit.keys, event: { run: actions.push(() => play('quit')) - 1 } })
  } else {
    // The first menu of a letter answers to Alt and that letter.
    shortcuts.push(...menus.map(({ title }, place) => ({ keys: `Alt+${title[0]}`, event: { menuTitle: place } })))
  }
  return { drawn, shortcuts, actions }
}
