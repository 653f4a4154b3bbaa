/** Sends an invoice or a quote to its customer. Mail is set up at the moment when somebody first wants to send one. */
import { actions, api, follow, form, html, linky, live, note, textField } from '../frame'
import { mailSetupForm } from './mail-setup'

declare module '../screens' {
  interface Actions {
    /** `who` is the customer, and `to` their address as far as it is known. */
    emailForm(document: { kind: 'invoice' | 'quote'; id: number; number: string; who: string; to: string }): void
  }
}

actions.emailForm = async ({ kind, id, number, who, to }) => {
  const { from, host, hasPassword } = await api('mail:settings')
  if (!(from && host && hasPassword) && !(await mailSetupForm())) return

  let settings = await api('mail:settings')
  const changeSettings = async () => {
    await mailSetupForm()
    settings = await api('mail:settings')
    follow()
  }
  const [last] = await api('mail:sentFor', { kind, refId: id })
  const address = textField('To', to, { placeholder: `${who}'s email address` })
  await form({
    title: `Email ${kind} ${number}`,
    body: html`${
      last &&
      note(
        `Already sent to ${last.to_address} on ${last.sent_at.slice(0, 10)}. Sending again is fine; they will get another copy.`,
      )
    }
      ${address}
      <p class="dim">${live(
        () =>
          html`It goes from <b>${settings.from}</b>, with the PDF attached. A reply comes back to ${settings.replyTo || settings.from}.`,
      )}</p>`,
    hint: linky('Change settings', changeSettings),
    yes: 'Send',
    submit() {
      if (!address.value) throw new Error('Put an address in first.')
      return api(`mail:${kind}`, { id, to: address.value })
    },
    done: (sent) => `Sent to ${sent.to}.`,
  })
}
