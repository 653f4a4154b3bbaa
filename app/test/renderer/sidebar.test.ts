import { expect, test } from 'vitest'
import { fold, type GroupPrefs } from '../../src/renderer/frame/sidebar'
import type { GroupKey } from '../../src/renderer/screens'

function openGroups(prefs: GroupPrefs, current: GroupKey | undefined, room: number): string {
  const open = new Set<string>()
  const setOpen = (group: string, isOpen: boolean) => (isOpen ? open.add(group) : open.delete(group))
  fold(prefs, current, setOpen, () => open.size > room)
  return ['sales', 'buy', 'bank', 'work', 'stock', 'books'].filter((group) => open.has(group)).join(' ')
}

test.each<[string, GroupPrefs, GroupKey | undefined, number, string]>([
  ['every group is open where there is room', {}, undefined, 6, 'sales buy bank work stock books'],
  ['the least used fold first', {}, undefined, 3, 'sales bank books'],
  ['the group of the current screen stays open', {}, 'stock', 1, 'stock'],
  ['a group opened by hand stays open', { work: true }, undefined, 1, 'work'],
  ['a group folded by hand stays folded', { books: false }, undefined, 6, 'sales buy bank work stock'],
  ['but opens while it holds the current screen', { books: false }, 'books', 6, 'sales buy bank work stock books'],
  ['what must stay open may be too tall', { work: true, sales: true }, 'stock', 1, 'sales work stock'],
])('%s', (_, prefs, current, room, expected) => expect(openGroups(prefs, current, room)).toBe(expected))
