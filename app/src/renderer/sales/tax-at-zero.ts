/** The note on what was invoiced at 0%. The return counts it as taxable, and the state may ask for it as exempt. */
import { html, type Markup, money, note } from '../frame'

export const atZeroNote = (taxable: number): Markup | false =>
  taxable !== 0 &&
  note(
    html`<b>${money(taxable)} of the taxable sales was invoiced at 0%,</b> so no tax was charged on it. If it was exempt,
      file it under exempt sales. If tax was forgotten, it is still owed.`,
    'warn',
  )
