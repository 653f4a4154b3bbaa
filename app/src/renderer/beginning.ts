/** What people read about money that was at the bank before the books begin, wherever they are asked to enter it. */
import type { Beginning } from '../core/banking/beginnings'
import { money } from './format'

/** What is wrong about it, and the label of the button that leads to `beginningForm`. */
export function aboutBeginning({ began_cents, lacking_cents, late_entry }: Beginning): { lack: string; mend: string } {
  if (late_entry)
    return { lack: `Your books have that only from ${late_entry.entry_date} on`, mend: 'Correct its date' }
  const lack = began_cents === lacking_cents ? "don't have that yet" : `lack ${money(lacking_cents)} of that`
  return { lack: `Your books ${lack}`, mend: 'Enter it' }
}
