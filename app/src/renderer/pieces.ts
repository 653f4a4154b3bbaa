/** Small pieces of markup that every room draws in the same way. */
import type { OperationName } from '../api'
import { type Drawable, html, type Markup } from '../core/html'
import { press } from './press'
import { mayPress, type Offer, offer } from './rights'

export type Tone = 'ok' | 'warn' | 'bad'

/** A state: a word with a coloured dot. The word alone carries the meaning. */
export const pill = (word: string, tone?: Tone | ''): Markup => html`<span class="pill ${tone}">${word}</span>`

/** Words with a pill behind them, which stays in sight when the words are too long for their cell. */
export const tagged = (words: Drawable, tag: Markup | false): Markup =>
  html`<span class="tagged"><span>${words}</span>${tag}</span>`

/**
 * A button is shown only to who may ask for what it comes to. `kind` is "primary" for the main one of a screen or dialog,
 * "danger" for what takes away, "sm" in a row. One that `waits` takes no press yet.
 */
export const button = (words: Drawable, offered: Offer, kind = '', waits = false): Markup =>
  mayPress(offered)
    ? html`<button class="btn ${kind}" ${waits && 'disabled'} ${press(offered)}>${words}</button>`
    : html``

/** A button that asks for an operation right away, with no dialog before it; null for what only changes the window. */
export const deed = (
  operation: OperationName | null,
  words: Drawable,
  action: (pressed: HTMLElement) => unknown,
  ...look: [kind?: string, waits?: boolean]
): Markup => button(words, offer(operation, action), ...look)

/** A button that reads as a link. */
export const linky = (words: Drawable, offered: Offer): Markup =>
  mayPress(offered) ? html`<button class="linky" ${press(offered)}>${words}</button>` : html``

/** A section under its heading, which may be left out. */
export const panel = (title: Drawable, body: Drawable): Markup =>
  html`<section class="panel">${title && html`<h3>${title}</h3>`}${body}</section>`

/** A boxed sentence of explanation. */
export const note = (text: Drawable, tone: Tone | 'info' | 'plain' = 'info'): Markup =>
  html`<div class="note ${tone}">${text}</div>`

/** What stands in place of a list that holds nothing: what it is for, and how to begin. */
export const empty = (title: string, explanation: Drawable = ''): Markup =>
  html`<div class="empty"><b>${title}</b><span>${explanation}</span></div>`

/** One key figure for a row of `cards`. */
export const card = (caption: string, figure: string, under: Drawable = ''): Markup =>
  html`<div class="card"><div class="k">${caption}</div><div class="v">${figure}</div><div class="s">${under}</div></div>`

/** A figure as a routine writes it, in red when it is below zero. */
export const signed = (figure: number, write: (figure: number) => string): Markup =>
  html`<span class="${figure < 0 && 'neg'}">${write(figure)}</span>`

/** A line of a table that adds up, such as a `statement`: a sum after its words. */
export const sumLine = (words: string, figure: string, kind?: 'dim' | 'total'): Markup =>
  html`<tr class="${kind}"><td>${words}</td><td class="n">${figure}</td></tr>`

/** Something that a check has found: one sentence, and what lies behind it. */
export const finding = (severity: 'high' | 'medium' | 'low', message: string, detail: Drawable = ''): Markup =>
  html`<div class="finding ${severity}"><b>${message}</b><span>${detail}</span></div>`
