/** Warns of bank accounts whose books lack what the bank had before them. After closing, its own day is locked. */
import { aboutBeginning, actions, api, finding, html, type Markup, mayAsk, money, opens } from '../frame'
import { unfinishedList } from './unfinished'

export async function missingBeginnings(through: string): Promise<Markup[]> {
  const missing = mayAsk('import:beginnings') ? await api('import:beginnings') : []
  const items = missing
    .filter(({ began_on }) => began_on <= through)
    .map((beginning) => {
      const { lack, mend } = aboutBeginning(beginning)
      return {
        what: html`<span class="mono">${beginning.began_on}</span> ${beginning.code} ${beginning.name} had
          ${money(beginning.began_cents)}. ${lack}.`,
        label: mend,
        open: opens(actions.beginningForm, beginning),
      }
    })
  return items.length
    ? [finding('medium', 'The books are off by what the bank had before they begin', unfinishedList(items))]
    : []
}
