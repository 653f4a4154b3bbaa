import { html, type Markup } from '../frame'

/** Words with a pill behind them, which stays in sight when the words are too long for their cell. */
export const tagged = (words: Markup | string, pill: Markup | false): Markup =>
  html`<span class="tagged"><span>${words}</span>${pill}</span>`
