/** Who works in these books from other computers. They are cut off when this one hosts no more, so it asks before. */
import { api } from './bridge'
import { toast } from './notice'
import { confirmBox } from './question'
import { state } from './state'

/** As far as they were known a moment ago: a window that is closed has no time to ask. */
let known: string[] = []

/** The names of those who are signed in elsewhere, while this computer hosts. */
export async function guests(): Promise<string[]> {
  const { hosting, machine, devices } = await api('host:status')
  const isHere = ({ device, username }: (typeof devices)[number]) =>
    device === machine && username === state.me?.username
  const elsewhere = hosting ? devices.filter((device) => !isHere(device)) : []
  known = [...new Set(elsewhere.map(({ display, username }) => display || username))]
  return known
}

/** Asks whether they may be cut off. `yes` names what does it. */
export async function mayCutOff(yes: string): Promise<boolean> {
  const names = await guests()
  return !names.length || confirmBox(`${wordsOn(names)} Nobody could go on there.`, { yes, danger: true })
}

function wordsOn(names: string[]): string {
  const last = names.at(-1)
  return names.length > 1
    ? `${names.slice(0, -1).join(', ')} and ${last} are signed in at other computers.`
    : `${last} is signed in at another computer.`
}

export function wireGuests(): void {
  // A page that only makes way for a fresh one cuts nobody off.
  window.addEventListener('reload', () => {
    known = []
  })
  window.addEventListener('beforeunload', (event) => {
    if (!known.length) return
    event.preventDefault()
    // The browser asks in its own words. Whoever then stays reads why.
    setTimeout(() => toast(`${wordsOn(known)} Let them finish before you close these books.`, true))
  })
}
