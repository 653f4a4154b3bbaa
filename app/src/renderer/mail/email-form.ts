/** The dialog that mails an invoice or a quote to its customer. If mail is not set up yet, that comes first. */
import { actions, api, type Dialog, follow, form, html, linky, live, note, offer, textField } from '../frame'
import { mailSetupForm } from './mail-setup'

declare module '../screens' {
  interface Actions {
    emailForm: Dialog<[document: Mailed]>
  }
}

interface Mailed {
  kind: 'invoice' | 'quote'
  id: number
  number: string
  /** The customer's name, and their address if it is known. */
  who: string
  to: string
}

actions.emailForm = emailForm

async function emailForm({ kind, id, number, who, to }: Mailed): Promise<void> {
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
    hint: linky('Change settings', offer('mail:save', changeSettings)),
    yes: 'Send',
    submit() {
      if (!address.value) throw new Error('Put an address in first.')
      return api(`mail:${kind}`, { id, to: address.value })
    },
    done: (sent) => `Sent to ${sent.to}.`,
  })
}
emailForm.comesTo = 'mail:invoice' as const
