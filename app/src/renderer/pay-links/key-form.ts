/** The dialog for the business's Stripe key. A stored key is never shown again. */
import { api, form, html, note, onWindows, refuseUnlessOffered, textField, toast } from '../frame'

const STORE = onWindows("Windows' credential store", "your system's credential store")

/** Resolves with true when a key was stored. */
export async function paySetupForm(): Promise<boolean> {
  refuseUnlessOffered(paySetupForm)
  const { connected, readable } = await api('pay:status')
  const key = textField('The key', '', { placeholder: 'rk_live_…' })
  const isStored = await form({
    title: 'Take card payments on your invoices',
    body: html`${
      connected &&
      !readable &&
      note(
        `A key is stored but this computer cannot read it. That usually means ${STORE} has changed since it was saved. Paste it again, or forget it and make a new one.`,
        'warn',
      )
    }
      ${!connected && html`<p class="dim">What customers have paid otherwise comes with the bank’s statement, or is typed as a day’s takings, in the menu “Enter”.</p>`}
      <p>Your customers pay on a page Stripe hosts, and the money goes into your own Stripe account at whatever rate you have with
        them. Orvane is not in the middle of it and takes no cut. The links ask for US dollars.</p>
      ${note(
        `The key stays on this computer. It is wrapped by ${STORE} and is never sent to our service, never written into your company file in the clear, and never included in a backup in a form anybody else can use. If this computer will not store a secret safely, this program stores none at all.`,
      )}
      <h3>Making the key</h3>
      <ol>
        <li>In Stripe, go to <b>Developers → API keys → Create restricted key</b>.</li>
        <li>Name it something like <b>Orvane Viziv</b>.</li>
        <li>Set these to <b>Write</b>: Payment links, Prices, Products.</li>
        <li>Set these to <b>Read</b>: Checkout sessions, Payment intents, Charges, Balance transactions.</li>
        <li>Leave everything else as None. In particular it does not need Refunds or Payouts, and this program will never ask
          for them.</li>
      </ol>
      ${key}
      ${note('A key beginning sk_ is a secret key and will be refused: it can issue refunds and move payouts, and nothing here needs either.')}`,
    also: connected
      ? {
          'Forget the stored key': {
            submit: () => api('pay:forgetKey').then(() => false),
            done: 'Forgotten.',
            isDanger: true,
          },
        }
      : {},
    yes: 'Check it and save',
    async submit() {
      if (!key.held) throw new Error('Paste the key.')
      toast('Checking it with Stripe…')
      await api('pay:setKey', { key: key.held })
      return true
    },
    done: 'Connected.',
  })
  return isStored === true
}
paySetupForm.comesTo = 'pay:setKey' as const
