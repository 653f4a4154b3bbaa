/** The page with the backup passphrase, for printing and keeping away from the computer. */
import { isInside } from '../folder/files'
import { html } from '../html'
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

export interface RecoverySheet {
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
  return html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Backup passphrase for ${companyName}</title>
${STYLE}
</head>
<body>
<h1>Backup passphrase</h1>
<p>${companyName || 'These books'}${setOn && ` · set ${setOn}`}</p>
<section class="box">
  <div class="label">Write nothing else on this page</div>
  <div class="secret">${secret}</div>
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
<p>${howToType}</p>
<footer>Orvane Viziv · ${site} · keep this page</footer>
</body>
</html>
`.text
}

const STYLE = html`<style>
  @page { margin: 22mm; }
  * { box-sizing: border-box; margin: 0; }
  body { font: 11.5pt/1.5 Georgia, Cambria, "Noto Serif", "Liberation Serif", serif; color: #111; }
  h1 { font-size: 22pt; font-weight: 600; line-height: 1.2; }
  h2 { margin: 20pt 0 5pt; font-size: 13pt; }
  p + p { margin-top: 6pt; }
  ul { padding-left: 16pt; }
  li + li { margin-top: 4pt; }
  .box { margin: 18pt 0; padding: 12pt 14pt 14pt; border: 1.25pt solid #111; }
  .label, footer { font: 8pt/1.4 "Segoe UI", "Helvetica Neue", "Noto Sans", "Liberation Sans", Arial, sans-serif; color: #555; }
  .label { letter-spacing: 0.08em; text-transform: uppercase; }
  /* Blanks matter in a passphrase, so they are kept, even at the end of a line. */
  .secret {
    margin-top: 8pt;
    font: 17pt/1.4 Consolas, Menlo, "DejaVu Sans Mono", "Liberation Mono", monospace;
    white-space: break-spaces;
    overflow-wrap: anywhere;
    word-break: break-all;
  }
  .warning { padding-left: 12pt; border-left: 3pt solid #111; }
  footer { margin-top: 26pt; padding-top: 6pt; border-top: 0.5pt solid #999; }
</style>`
