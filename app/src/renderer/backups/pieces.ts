/** Parts that the dialogs for backups share. */
import { type Drawable, html, type Markup, panel } from '../frame'

/** A place for backups: what is there, and buttons below. */
export const place = (title: string, body: Drawable, buttons: Drawable = ''): Markup =>
  panel(
    title,
    html`<div class="panel-body">${body}</div>${buttons && html`<div class="place-buttons">${buttons}</div>`}`,
  )

/** Shown wherever backups are made, so that nobody finds out only when restoring. */
export const WITHOUT_PAPERS =
  'Receipts, other papers and the PDFs of invoices are not in it: copy the company folder itself for those.'

/** What a backup contains. */
export const whatIsInIt = html`<p class="small dim">A backup holds the books: every entry, invoice, bill and setting. ${WITHOUT_PAPERS}</p>`
