/** The pay run that a journal entry belongs to: there it is seen whole, and taken back. */
import type { EntryView } from '../../core/ledger/journal'
import { apiIfMay, button, closeAll, here, type Markup, show } from '../frame'

/** Gives the button that leads there, or nothing where there is no run, or none for the person. */
export async function runOf({ id, source, replaces }: EntryView): Promise<Markup | false> {
  if (source !== 'payroll' && replaces === null) return false
  const [run] = (await apiIfMay('payrun:list', { entryId: id })) ?? []
  if (!run) return false
  return button(
    'Pay run',
    here(() => {
      closeAll()
      show('payroll', run.id)
    }),
  )
}
