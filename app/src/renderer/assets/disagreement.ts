/** Says what to do where the register of fixed assets and the books have other sums. */
import type { Answer } from '../../api'
import { actions, button, html, type Markup, money, note, opens } from '../frame'

type Register = Answer<'assets:register'>

export const disagreement = (register: Register): Markup => {
  const { totals, ledger } = register
  return note(
    html`<b>The register and the books disagree.</b> The register says ${money(totals.cost)} of equipment and
      ${money(totals.accumulated)} of depreciation; the ledger says ${money(ledger.cost)} and ${money(ledger.accumulated)}.
      ${wayOut(register)}`,
    'warn',
  )
}

const NO_PURCHASE = 'Recording an asset here posts nothing, so one of them is missing a purchase entry.'

function wayOut({ difference: { cost, accumulated }, rows, lacking }: Register): Markup {
  const missing = rows.find((asset) => asset.cost === cost)?.name
  const enter = accumulated >= 0 && button('Enter it', opens(actions.ownedForm, lacking, missing), 'sm primary')
  const look = lacking[0] && button('Show the entries', opens(actions.showLedger, lacking[0].accountId), 'sm')
  if (cost > 0) {
    return html`${NO_PURCHASE} If you have paid for it since these books began, post that payment to the asset’s account, or
      correct it in the journal. If you had it before, or bought it on a loan, enter that once. If you have sold it, open it here and say so. ${enter}`
  }
  if (cost < 0) {
    return html`${NO_PURCHASE} Record here what you have bought. If all of it is here, the books have a purchase twice:
      reverse one of its entries. ${look}`
  }
  if (rows.some(({ disposed }) => disposed)) {
    return html`If something was depreciated only after it was disposed of, reverse its disposal in the journal, count the
      depreciation here, and dispose of it again. ${accumulated < 0 && html`${TWICE} ${look}`}`
  }
  return accumulated < 0
    ? html`${TWICE} ${look}`
    : html`What was charged before these books began is missing from them. ${enter}`
}

const TWICE =
  'Months that were posted both here and in the journal, perhaps by your accountant, count twice: reverse one of their entries.'
