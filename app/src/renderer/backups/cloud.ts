/** The dialog for backups in the maker's online store. */
import type { Answer } from '../../api'
import { api, balanceStrip, checkField, confirmBox, deed, done, html, type Markup, modal, note, size } from '../frame'
import { offerAddressSheet } from './address-sheet'
import { type CloudCopy, cloudCopies, restoreFromCloud } from './cloud-copies'
import { askPassphrase, checkRecorded } from './passphrase'
import { whatIsInIt } from './pieces'
import { showRestored } from './restoring'
import { addressField } from './service-address'

type Listing = Answer<'cloud:list'>

const LISTED_MAX = 30
const KEPT = 10

export async function cloudForm(): Promise<void> {
  const { endpoint, enabled: wasEnabled } = await api('cloud:status')
  const address = addressField(endpoint)
  let hasKey = false
  const enabled = checkField('Send a copy to the cloud when I back up', wasEnabled, { disabled: () => !hasKey })
  const save = async () => {
    const before = await api('cloud:status')
    await api('cloud:settings', { endpoint: address.value.trim() })
    const now = await api('cloud:settings', { enabled: enabled.value })
    await done('Saved.')
    if (now.enabled && !(before.enabled && before.endpoint === now.endpoint)) await offerAddressSheet()
  }
  await modal(async () => {
    const [cloud, key] = await Promise.all([api('cloud:status'), api('backup:key:status')])
    hasKey = key.hasKey
    const listing = cloud.enabled ? await api('cloud:list').catch((failure: Error) => failure) : null
    const copies = listing && !(listing instanceof Error) ? listing.backups.slice(0, LISTED_MAX) : []
    return {
      title: 'Cloud backup',
      body: html`${
        !hasKey &&
        note(
          html`<b>Set a backup passphrase first.</b> Only encrypted backups are ever sent, so there is nothing to send until there is one.`,
          'bad',
        )
      }
        <p>The file that goes up is the same encrypted backup that goes to your off-site folder. The passphrase never leaves this computer, and the service refuses to store anything that is not encrypted.</p>
        ${whatIsInIt}
        ${address} ${enabled}
        ${listing instanceof Error ? note(html`<b>Could not reach the service.</b> ${listing.message}`, 'bad') : listing && quotaStrip(listing)}
        ${copies.length > 0 && cloudCopies(copies, (copy) => restore(copy, key))}`,
      buttons: html`${copies.length > 3 && deed('cloud:prune', 'Remove old copies', () => removeOld(copies.length))}
        ${deed('cloud:settings', 'Save', save, cloud.enabled && hasKey ? '' : 'primary')}
        ${cloud.enabled && hasKey && deed('cloud:send', 'Send a copy now', () => sendNow(key), 'primary')}`,
    }
  })
}
cloudForm.comesTo = 'cloud:settings' as const

const quotaStrip = ({ quota }: Listing): Markup =>
  balanceStrip(quota.objects >= quota.maxObjects ? 'off' : 'ok', {
    Backups: `${quota.objects} of ${quota.maxObjects}`,
    Used: size(quota.bytes),
  })

type Key = Answer<'backup:key:status'>

async function sendNow({ remembered }: Key): Promise<void> {
  const submit = (secret?: string) => api('cloud:send', { secret })
  const word = ({ entries, cloud }: Answer<'cloud:send'>) =>
    `Sent. ${entries} entries, encrypted, ${size(cloud?.bytes)} on the service.`
  if (remembered) return done(word(await submit()))
  await askPassphrase({
    title: 'Backup passphrase',
    note: 'The copy is encrypted here before it is sent.',
    check: checkRecorded,
    submit,
    done: word,
  })
}

async function removeOld(count: number): Promise<void> {
  const question = `Remove all but the newest ${KEPT} copies from the service? ${count} are listed.`
  if (!(await confirmBox(question, { yes: 'Remove them', danger: true }))) return
  const { removed, kept } = await api('cloud:prune', { keep: KEPT })
  await done(`Removed ${removed}, kept ${kept}.`)
}

/**
 * Restores a backup. If it was made before the passphrase was changed, the stored one does not fit, so the person is
 * asked.
 */
async function restore({ key, uploaded }: CloudCopy, { remembered, keySetAt }: Key): Promise<void> {
  if (remembered && Date.parse(uploaded) > Date.parse(keySetAt)) {
    return showRestored(await api('cloud:restore', { key }))
  }
  await restoreFromCloud({ key }, 'If this copy was made before you changed your passphrase, it needs the older one.')
}
