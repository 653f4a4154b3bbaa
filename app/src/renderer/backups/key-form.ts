/** The dialog that sets the passphrase for backups, and makes sure that it is written down. */
import {
  api,
  checkField,
  deed,
  form,
  html,
  type Markup,
  modal,
  note,
  onWindows,
  panel,
  part,
  secretField,
  toast,
  toCopy,
} from '../frame'

export async function backupKeyForm(): Promise<void> {
  const [{ hasKey, canRemember }, { key }] = await Promise.all([api('backup:key:status'), api('backup:key:suggest')])
  const own = secretField('Or a passphrase of your own', {
    placeholder: 'at least 12 characters',
    typing: () => strength.refresh(),
  })
  // Trimmed, since a blank at the end could not be seen on paper.
  const typed = () => own.held.trim()
  const strength = part(async () => typed() && strengthLine(typed()))
  const isShown = checkField('Show what I am typing').whenChanged(({ value }) => {
    own.isShown = value
  })
  const remember = checkField(
    `Remember it on this computer, so backups do not stop and ask. Stored by ${onWindows('Windows', 'your system')} against your account, so it is useless on any other machine, and gone if this one is.`,
    true,
  )
  const confirmed = checkField('I have written the passphrase down somewhere that is not this computer.')
  const secret = await form({
    title: hasKey ? 'Change the backup passphrase' : 'Encrypt your off-site copies',
    body: html`${hasKey && note(html`<b>Copies you have already made keep their old passphrase.</b> Changing it here applies to copies made from now on. Do not throw the old one away.`, 'warn')}
      ${suggestion(key)} ${own} ${strength} ${isShown}
      ${canRemember ? remember : note(html`<b>This computer cannot store the passphrase securely, so you will be asked for it each time you back up.</b>`, 'plain')}
      ${confirmed}
      <p class="small dim">Without it, an encrypted backup cannot be opened by anybody, including us. There is no reset and no recovery.</p>`,
    yes: 'Use this passphrase',
    async submit() {
      if (!confirmed.value) {
        throw new Error(
          'Tick the box first. This is the one thing that cannot be undone later: without the passphrase the backups are not recoverable by anybody.',
        )
      }
      const secret = typed() || key
      await api('backup:key:set', { secret, remember: canRemember && remember.value, confirmed: true })
      await api('backup:settings', { encrypt: true })
      return secret
    },
    done: 'Off-site copies will be encrypted from now on.',
  })
  if (secret) await offerSheet(secret)
}
backupKeyForm.comesTo = 'backup:key:set' as const

const suggestion = (key: string): Markup =>
  panel(
    'Recommended: a printed key',
    html`<div class="panel-body">
      ${toCopy(key, { words: 'Copy the key', done: 'Key copied. Paste it somewhere that is not this computer.' })}
      <p class="small dim">Print this, or write it down, and keep it somewhere that is not this computer, like a safe, a wallet, or with your tax papers. It is not meant to be memorised. Letters you might misread are not in it, and capitals, spaces and dashes do not matter when you type it back.</p>
    </div>`,
  )

async function strengthLine(secret: string): Promise<Markup> {
  const { bits, label, problems } = await api('backup:key:strength', { secret })
  return html`<p class="field small" role="status">${
    problems.length > 0
      ? html`<b>Not yet:</b> ${problems.join(' ')}`
      : `Roughly ${bits} bits, which is ${label}. Estimated, not measured.`
  }</p>`
}

const offerSheet = (secret: string): Promise<void> =>
  modal((close) => ({
    title: 'Print this and put it away',
    body: html`<p>Off-site copies will be encrypted from now on.</p>
      ${note(html`<b>Losing the passphrase means losing the backups.</b> Nobody can recover it, not us and not anybody. That is what the encryption means. One page, filed somewhere that is not this computer, is the whole of the insurance.`, 'warn')}
      <p>The sheet carries the passphrase, which company it belongs to and the date. It will not let you save it inside the books folder: that folder is the one that gets copied off-site and emailed, and a passphrase sitting beside the backups it opens would make the encryption decoration.</p>`,
    leave: 'Not now',
    buttons: deed(
      'backup:key:sheet',
      'Save a sheet to print',
      async () => (await saveSheet(secret)) && close(),
      'primary',
    ),
  }))

/** Saves a page with the passphrase as a PDF. By default it is the one that this computer has stored. */
export async function saveSheet(secret?: string): Promise<boolean> {
  const { saved } = await api('backup:key:sheet', { secret })
  if (saved) toast('Saved. Print it and put the paper somewhere else.')
  return saved
}
