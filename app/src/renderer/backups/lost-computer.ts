/** The dialog that finds a company's backups in the online store when its computer is lost, by the address sheet. */
import { actions, api, type Dialog, form, html, modal, textField } from '../frame'
import { cloudCopies, restoreFromCloud } from './cloud-copies'
import { addressField } from './service-address'

declare module '../screens' {
  interface Actions {
    /** Restores a backup from the online store. It works even when no company is open. */
    restoreFromService: Dialog
  }
}

async function restoreFromService(): Promise<void> {
  const endpoint = addressField()
  const companyId = textField('Company id', '', { placeholder: 'co-' })
  const place = () => ({ endpoint: endpoint.value, companyId: companyId.value })
  const copies = await form({
    title: 'Restore from the backup service',
    body: html`<p>Both lines are on the address sheet of the lost books, the page that was kept apart from the passphrase.</p>
      ${endpoint} ${companyId}`,
    yes: 'Find the backups',
    isReady: () => Boolean(endpoint.value && companyId.value),
    async submit() {
      const { backups } = await api('cloud:list', place())
      if (backups.length) return backups
      throw new Error('The service has no backups under that id. Compare each letter and digit with the sheet.')
    },
    done: () => null,
  })
  if (!copies) return
  await modal(() => ({
    title: 'Restore from the backup service',
    body: html`<p>The restored books go into a folder you choose.</p>
      ${cloudCopies(copies, ({ key }) => restoreFromCloud({ key, ...place() }, 'It is on the recovery sheet. If the passphrase was changed since this copy was made, it needs the older one.'))}`,
  }))
}
restoreFromService.comesTo = 'cloud:restore' as const
actions.restoreFromService = restoreFromService
