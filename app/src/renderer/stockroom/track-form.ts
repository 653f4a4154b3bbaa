/** The dialog that begins to count an item's stock. */
import {
  accountsOf,
  api,
  byCode,
  field,
  finishOn,
  html,
  modal,
  note,
  onClick,
  run,
  select,
  toast,
  value,
} from '../frame'

export async function trackItemForm(): Promise<void> {
  const items = await api('items:list')
  const untracked = items.filter(({ tracked }) => !tracked)
  if (!untracked.length) {
    toast('Every item is already tracked.', true)
    return
  }
  modal(
    "Track an item's stock",
    html`<div class="narrow">
      <p class="dim">
        Counting an item means this program keeps a quantity for it and works out what it cost when you sell one. Buying
        it on a bill puts it on the shelf; selling it on an invoice takes it off and posts the cost.
      </p>
      ${field('Item', select('tkItem', byCode(untracked)))}
      ${field('Stock sits in', select('tkStock', byCode(accountsOf('asset')), '1300'))}
      ${field('Cost of sales goes to', select('tkCost', byCode(accountsOf('expense')), '5000'))}
      ${note(
        'Everything of one kind is worth the same here: the average of what you paid. It is what QuickBooks Desktop does, and it is the version that can be explained to somebody in one sentence.',
      )}
    </div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="tkTrack">Track it</button>`,
  )
  onClick('#tkTrack', async () => {
    await run('stock:track', {
      itemCode: value('#tkItem'),
      inventoryCode: value('#tkStock'),
      cogsCode: value('#tkCost'),
    })
    finishOn('stock', 'Tracked. Buy some on a bill to put it on the shelf.')
  })
}
