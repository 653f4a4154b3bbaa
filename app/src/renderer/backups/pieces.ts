/** What the dialogs of the copies are made of. */
import { type Drawable, html, type Markup, panel } from '../frame'

/** One place where copies lie, and what can be done about it. */
export const place = (title: string, body: Drawable, buttons: Drawable = ''): Markup =>
  panel(
    title,
    html`<div class="panel-body">${body}</div>${buttons && html`<div class="place-buttons">${buttons}</div>`}`,
  )

/** Figures in a row, each after its word. */
export const strip = (figures: Record<string, string | number>, tone: 'ok' | 'open' | 'bad' = 'ok'): Markup =>
  html`<div class="balance-strip ${tone}">${Object.entries(figures).map(([word, figure]) => html`<span>${word} <b>${figure}</b></span>`)}</div>`
