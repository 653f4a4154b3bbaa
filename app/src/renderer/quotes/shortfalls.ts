/** Cells that highlight a promised date that has passed, or a quantity that is not in stock. */
import type { OrderView } from '../../core/quotes/orders'
import { html, type Markup, qty } from '../frame'

export const promisedDay = (day: string | null, isLate: boolean, none = '—'): Markup =>
  html`<span class="${isLate ? 'unmet' : 'dim'}">${day ?? none}</span>`

export const onTheShelf = ({ onHandMilli, shortMilli }: OrderView['lines'][number]): Markup =>
  html`<span class="${shortMilli > 0 ? 'unmet' : 'dim'}">${qty(onHandMilli)}</span>`
