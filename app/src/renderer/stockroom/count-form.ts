/** The dialog that records what the shelf really holds. */
import type { ItemStock } from '../../core/stockroom/stock'
import {
  accountsOf,
  byCode,
  dateInput,
  dateOf,
  field,
  finishOn,
  html,
  modal,
  note,
  onClick,
  run,
  select,
  textInput,
  today,
  value,
} from '../frame'

export function countForm({ code, onHand }: ItemStock): void {
  const units = String(onHand / 1000)
  modal(
    `Count ${code}`,
    html`<div class="narrow">
      <p class="dim">
        The system says there ${onHand === 1000 ? 'is' : 'are'} <b>${units}</b>. Type what is actually there.
      </p>
      <div class="row2">
        ${field('Counted', textInput('ctCounted', units, { class: 'num' }))} ${field('Date', dateInput('ctDate', today()))}
      </div>
      ${field('Write the difference to', select('ctAccount', byCode(accountsOf('expense')), '5000'))}
      ${field('Why', textInput('ctWhy', '', { placeholder: 'quarterly stock count' }))}
      ${note(
        'Stock that has gone is an expense. Leaving it on the balance sheet overstates what the business owns and what it earned.',
      )}
    </div>`,
    html`<button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="ctRecord">Record the count</button>`,
  )
  onClick('#ctRecord', async () => {
    const countedMilli = Math.round(Number(value('#ctCounted').replaceAll(',', '')) * 1000)
    if (Number.isNaN(countedMilli)) throw new Error('That count cannot be read.')
    await run('stock:adjust', {
      itemCode: code,
      countedMilli,
      date: dateOf('#ctDate'),
      reason: value('#ctWhy'),
      accountCode: value('#ctAccount'),
    })
    finishOn('stock', 'Counted.')
  })
}
