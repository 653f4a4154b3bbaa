/** The button that leads from a journal entry to its pay run, which can be voided there. */
import type { EntryView } from '../../core/ledger/journal'
import { apiIfMay, button, closeAll, here, type Markup, show } from '../frame'

/** The button, or false when the entry belongs to no pay run, or the person may not see pay runs. */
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
