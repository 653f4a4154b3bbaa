/** The list of screens on the left. Its groups fold when the window is too low for all of them. */
import { html } from '../../core/html'
import { GROUPS, type GroupKey, SCREENS, type ScreenKey } from '../screens'
import { $, $$, draw, need } from './dom'
import { icon } from './icons'
import { isOffered } from './rights'
import { state } from './state'

/** The groups that the person has opened (true) or folded (false). */
export type GroupPrefs = Partial<Record<GroupKey, boolean>>

const GROUPS_KEY = 'vx.groups'
const FOLD_ORDER: GroupKey[] = ['stock', 'work', 'buy', 'bank', 'sales', 'books']

export function wireSidebar(show: (key: ScreenKey) => void): void {
  need('.side-scroll').addEventListener('click', ({ target }) => {
    const screen = (target as Element).closest<HTMLElement>('[data-screen]')?.dataset.screen
    const header = (target as Element).closest<HTMLElement>('.grp-h')
    if (screen) show(screen as ScreenKey)
    if (header) toggleGroup(header)
  })
  // The list's height also changes with what stands below it, such as the signed-in person.
  new ResizeObserver(fitSidebar).observe(need('.side-scroll'))
}

/** Draws the screens that the person may see. Groups without any are left out. */
export function drawSidebar(): void {
  const offered = SCREENS.filter(({ key }) => isOffered(key))
  const groupOf = (screen: (typeof SCREENS)[number]) => ('group' in screen ? screen.group : undefined)
  const entries = (group?: GroupKey) =>
    offered
      .filter((screen) => groupOf(screen) === group)
      .map(
        ({ key, label, icon: id }) =>
          html`<button class="nav" data-screen="${key}">${icon(id)}<span>${label}</span></button>`,
      )
  const groups = (Object.keys(GROUPS) as GroupKey[]).filter((group) => entries(group).length)
  draw(
    need('.side-scroll'),
    html`${entries()}
      ${groups.map(
        (group) => html`<div class="grp" data-grp="${group}">
          <button class="grp-h" aria-expanded="true"><span>${GROUPS[group]}</span>${icon('i-chev')}</button>
          <div class="grp-items">${entries(group)}</div>
        </div>`,
      )}`,
  )
  markCurrent(state.screen)
}

/** Highlights the current screen in the list, and scrolls to it. */
export function markCurrent(key: ScreenKey): void {
  for (const button of $$('.side-scroll [data-screen]')) {
    const isCurrent = button.dataset.screen === key
    button.classList.toggle('on', isCurrent)
    button.ariaCurrent = isCurrent ? 'page' : null
  }
  fitSidebar()
  $('.side-scroll .nav.on')?.scrollIntoView({ block: 'nearest' })
}

/** Opens all groups that the person has not folded. Then folds some until the list fits. */
function fitSidebar(): void {
  const list = need('.side-scroll')
  const current = $('.nav.on', list)?.closest<HTMLElement>('.grp')?.dataset.grp as GroupKey | undefined
  fold(groupPrefs(), current, setGroupOpen, () => list.scrollHeight > list.clientHeight)
}

export function fold(
  prefs: GroupPrefs,
  current: GroupKey | undefined,
  setOpen: (group: GroupKey, open: boolean) => void,
  isTooTall: () => boolean,
): void {
  for (const group of FOLD_ORDER) setOpen(group, group === current || prefs[group] !== false)
  for (const group of FOLD_ORDER) {
    if (!isTooTall()) return
    if (group !== current && !prefs[group]) setOpen(group, false)
  }
}

function setGroupOpen(group: GroupKey, open: boolean): void {
  const element = $(`.grp[data-grp="${group}"]`)
  if (!element) return
  element.classList.toggle('shut', !open)
  need('.grp-h', element).ariaExpanded = String(open)
}

function toggleGroup(header: HTMLElement): void {
  const group = header.closest<HTMLElement>('.grp')?.dataset.grp as GroupKey
  const open = header.ariaExpanded !== 'true'
  setGroupOpen(group, open)
  setGroupPref(group, open)
}

// Without local storage, groups start open.
function groupPrefs(): GroupPrefs {
  try {
    return Object(JSON.parse(localStorage.getItem(GROUPS_KEY) ?? '{}'))
  } catch {
    return {}
  }
}

function setGroupPref(group: GroupKey, open: boolean): void {
  try {
    localStorage.setItem(GROUPS_KEY, JSON.stringify({ ...groupPrefs(), [group]: open }))
  } catch {}
}
