/** The page with the backup passphrase, for printing and keeping away from the computer. */
import { isInside } from '../folder/files'
import { html } from '../html'
import { paperHtml } from './paper'
import { asKey } from './secrets'

/** The sentence that refuses a folder for the page, or null. It must not lie beside the backups that it opens. */
export function sheetRefusal(folder: string, { companyDir, externalDir }: { companyDir: string; externalDir: string }) {
  if (isInside(companyDir, folder)) {
    return 'Not in the company folder. That folder is the one that gets backed up, synced and emailed to your accountant — a page with the passphrase on it, sitting beside the encrypted backups it opens, would make the encryption pointless. Choose somewhere else: a different drive, a USB stick, or print it and put the paper away.'
  }
  if (externalDir && isInside(externalDir, folder)) {
    return 'Not in the folder that your copies go to. A page with the passphrase on it, beside the encrypted backups it opens, would make the encryption pointless. Choose somewhere else: a different drive, a USB stick, or print it and put the paper away.'
  }
  return null
}

interface RecoverySheet {
  secret: string
  companyName?: string
  /** The day on which the passphrase was set; may be empty. */
  setOn?: string
  /** The address of the maker's website. */
  site: string
}

export function recoverySheetHtml({ secret, companyName = '', setOn = '', site }: RecoverySheet): string {
  const howToType = asKey(secret)
    ? 'Letters can be typed in any case, and spaces and dashes do not matter.'
    : 'Type it exactly as it is printed.'
  return paperHtml({
    title: `Backup passphrase for ${companyName}`,
    site,
    body: html`<h1>Backup passphrase</h1>
<p>${companyName || 'These books'}${setOn && ` · set ${setOn}`}</p>
<section class="box">
  <div class="label">Write nothing else on this page</div>
  <div class="to-type">${secret}</div>
</section>
<p class="warning"><b>This is the only copy that can open your encrypted backups.</b> Nobody can recover it for you — not the people who wrote this program, not anybody. That is not a policy anyone could change: the backups are encrypted before they leave your computer, and this is the key. Without it they are a few megabytes of noise.</p>
<h2>What to do with this page</h2>
<ul>
  <li>Put it somewhere that is <b>not</b> the computer the books are on. A drawer at home, a safe, a folder your accountant keeps — anywhere a fire or a stolen laptop would not take both.</li>
  <li>Do not save it into the books folder, or anywhere that folder gets copied to.</li>
  <li>If you ever change the passphrase, print a new page and keep this one too, for as long as you keep backups from before the change: nothing else opens them.</li>
</ul>
<h2>How to use it</h2>
<p>Open Orvane Viziv, choose <i>Restore a backup</i>, and give it this passphrase when it asks. It is the same phrase whether you are restoring from a copy on a disk, a USB stick, or the off-site service.</p>
<p>${howToType}</p>`,
  })
}
