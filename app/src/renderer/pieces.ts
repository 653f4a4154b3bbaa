/** Small pieces of markup that every room draws in the same way. */
import { html, type Markup } from '../core/html'

export type Tone = 'ok' | 'warn' | 'bad'

/** A state: a word with a coloured dot. The word alone carries the meaning. */
export const pill = (word: string, tone?: Tone | ''): Markup => html`<span class="pill ${tone}">${word}</span>`

/** A boxed sentence of explanation. */
export const note = (text: Markup | string, tone: Tone | 'info' | 'plain' = 'info'): Markup =>
  html`<div class="note ${tone}">${text}</div>`

/** What stands in place of a list that holds nothing: what it is for, and how to begin. */
export const empty = (title: string, explanation: Markup | string = ''): Markup =>
  html`<div class="empty"><b>${title}</b><span>${explanation}</span></div>`

/** One key figure for a row of `cards`. */
export const card = (caption: string, figure: string, under: Markup | string = ''): Markup =>
  html`<div class="card"><div class="k">${caption}</div><div class="v">${figure}</div><div class="s">${under}</div></div>`

/** A line of a table that adds up, such as a `statement`: a sum after its words. */
export const sumLine = (words: string, figure: string, kind?: 'dim' | 'total'): Markup =>
  html`<tr class="${kind}"><td>${words}</td><td class="n">${figure}</td></tr>`

/** Something that a check has found: one sentence, and what lies behind it. */
export const finding = (severity: 'high' | 'medium' | 'low', message: string, detail: Markup | string = ''): Markup =>
  html`<div class="finding ${severity}"><b>${message}</b><span>${detail}</span></div>`
