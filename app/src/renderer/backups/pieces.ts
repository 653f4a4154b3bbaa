/** What the dialogs of the copies are made of. */
import { type Drawable, html, type Markup, panel } from '../frame'

/** One place where copies lie, and what can be done about it. */
export const place = (title: string, body: Drawable, buttons: Drawable = ''): Markup =>
  panel(
    title,
    html`<div class="panel-body">${body}</div>${buttons && html`<div class="place-buttons">${buttons}</div>`}`,
  )

/** What nobody learns only when it is needed. */
export const WITHOUT_PAPERS = 'Receipts and other papers are not in it: copy the company folder itself for those.'

/** Stands wherever a dialog speaks of backups. */
export const whatIsInIt = html`<p class="small dim">A backup holds the books: every entry, invoice, bill and setting. ${WITHOUT_PAPERS}</p>`

/** Figures in a row, each after its word. */
export const strip = (figures: Record<string, string | number>, tone: 'ok' | 'open' | 'bad' = 'ok'): Markup =>
  html`<div class="balance-strip ${tone}">${Object.entries(figures).map(([word, figure]) => html`<span>${word} <b>${figure}</b></span>`)}</div>`
