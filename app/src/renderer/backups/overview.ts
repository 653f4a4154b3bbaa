/** The Overview's note on backups. */
import { ago, api, booksComputer, counted, html, linky, note, opens, overview, state } from '../frame'
import { backupSettingsForm } from './places'

overview.backups = async () => {
  // An accountant's copy needs no backup of its own: its entries go back to the owner.
  if (state.company?.dividingDate) return {}
  const { offThisComputer, local, external } = await api('backup:status')
  const copies = (count: number) => counted(count, 'copy', 'copies')
  if (offThisComputer) {
    const here = `${copies(local.count)} here and ${external.count} off ${booksComputer()}`
    return {
      allIsWell: 'the books are backed up',
      beside: note(
        html`<b>Backed up.</b> ${here}, the most recent ${ago(external.latest?.modified)}. ${linky('Change where', opens(backupSettingsForm))}<br>The books are in each copy. Receipts and other papers are not: copy the company folder itself for those.`,
        'ok',
      ),
    }
  }
  return {
    waiting: [
      {
        urgency: 'warn',
        title: `Nothing is backed up off ${booksComputer()}`,
        detail: local.count
          ? `${copies(local.count)} in the Backups folder, on the same drive as the books`
          : 'There are no copies at all yet',
        open: opens(backupSettingsForm),
      },
    ],
  }
}
