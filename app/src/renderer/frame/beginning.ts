/** What people read about money that was at the bank before the books begin, wherever they are asked to enter it or to put it right. */
import type { Beginning } from '../../core/banking/files/beginnings'
import { money } from './format'

/** What is wrong about it, and the label of the button that leads to `beginningForm`. */
export function aboutBeginning(beginning: Beginning): { lack: string; mend: string } {
  const { began_cents, lacking_cents, entry } = beginning
  if (entry?.had) return { lack: `Your books have that only from ${entry.entry_date} on`, mend: 'Correct its date' }
  if (began_cents === lacking_cents) return { lack: "Your books don't have that yet", mend: 'Enter it' }
  return { lack: `Your books had ${money(began_cents - lacking_cents)}`, mend: 'Put it right' }
}
