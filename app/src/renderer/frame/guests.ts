/** Knows who works in these books from other computers, and asks before their connection is cut. */
import { api } from './bridge'
import { toast } from './notice'
import { confirmBox } from './question'
import { state } from './state'

/** The names from the last request. When the window is closed there is no time for a new one. */
let known: string[] = []

/** The names of the people who are signed in from other computers. */
export async function guests(): Promise<string[]> {
  const { hosting, machine, devices } = await api('host:status')
  const isHere = ({ device, username }: (typeof devices)[number]) =>
    device === machine && username === state.me?.username
  const elsewhere = hosting ? devices.filter((device) => !isHere(device)) : []
  known = [...new Set(elsewhere.map(({ display, username }) => display || username))]
  return known
}

/** Asks whether the people at other computers may be cut off, if there are any. `yes` is the label of the button. */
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
  // A reload does not cut anybody off, so it need not ask.
  window.addEventListener('reload', () => {
    known = []
  })
  window.addEventListener('beforeunload', (event) => {
    if (!known.length) return
    event.preventDefault()
    // The browser's own question does not give the reason. It appears if the person stays.
    setTimeout(() => toast(`${wordsOn(known)} Let them finish before you close these books.`, true))
  })
}
