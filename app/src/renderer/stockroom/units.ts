/** How quantities of stock are shown. */
import { html, type Markup } from '../frame'

const decimals = new Intl.NumberFormat(undefined, { maximumFractionDigits: 3 })

/** A quantity in whole units as this computer writes numbers, in red when it is below zero. */
export const units = (thousandths: number): Markup =>
  html`<span class="${thousandths < 0 && 'neg'}">${decimals.format(thousandths / 1000)}</span>`
