/** The dialog that adds a webhook, and then shows the secret with which its receiver can check messages. */
import { api, button, checkField, copied, form, here, html, modal, note, textField } from '../frame'

export async function addWebhook(): Promise<void> {
  const events = (await api('hooks:events')).map((event) => ({ event, box: checkField(event) }))
  const url = textField('Address', '', { placeholder: 'https://example.com/orvane' })
  const added = await form({
    title: 'Add a webhook',
    body: html`${url}
      <h3>Tell it about</h3>
      <div class="row2">${events.map(({ box }) => box)}</div>
      ${note(
        'Plain http is only allowed to this machine. Anywhere else it would send what happened in these books across the network in the clear.',
      )}`,
    yes: 'Add it',
    no: 'Back',
    async submit() {
      const chosen = events.filter(({ box }) => box.value).map(({ event }) => event)
      if (!chosen.length) throw new Error('Pick at least one event.')
      return api('hooks:create', { url: url.value, events: chosen })
    },
    done: 'Webhook added.',
  })
  if (added) await showSecret(added.secret)
}
addWebhook.comesTo = 'hooks:create' as const

function showSecret(text: string): Promise<void> {
  const secret = copied('Give this to the other end', text)
  return modal(() => ({
    title: 'Its signing secret',
    body: html`${secret}
      ${note(
        'Every message is signed with it: HMAC-SHA256 over the timestamp and the body, sent as orvane-signature. The other end checks it to know the message came from here.',
      )}`,
    leave: 'Done',
    buttons: button('Copy it', here(secret.copy), 'primary'),
  }))
}
