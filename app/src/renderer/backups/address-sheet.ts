/** Offers the page by which the backups in the online store are found when the computer is lost. */
import { api, deed, html, modal, note, toast } from '../frame'

export const offerAddressSheet = (): Promise<void> =>
  modal((close) => ({
    title: 'Print where your backups are',
    body: html`${note(
      html`<b>When this computer is lost, this page is the only way to those copies.</b> It has the service’s address and your company’s id on it, which are nowhere else than in these books.`,
      'warn',
    )}
      <p>Keep it apart from the recovery sheet with the passphrase: whoever has both can read your books.</p>`,
    leave: 'Not now',
    buttons: deed('cloud:sheet', 'Save a sheet to print', async () => (await saveAddressSheet()) && close(), 'primary'),
  }))

/** Saves that page as a PDF. */
export async function saveAddressSheet(): Promise<boolean> {
  const { saved } = await api('cloud:sheet')
  if (saved) toast('Saved. Print it, and keep it apart from the passphrase.')
  return saved
}
