/** The dialog that says how an item is kept: what it is counted in, how its cost is worked out, and whether by lots. */
import { api, checkField, form, html, note, quantityField, selectField, textField } from '../frame'

const METHODS = [
  { value: 'average' as const, words: 'The average of what was paid' },
  { value: 'fifo' as const, words: 'The oldest goods go first, at what they cost' },
]

export async function keepingForm({ code: itemCode }: { code: string }): Promise<void> {
  const item = await api('stock:item', { itemCode })
  const method = selectField('What a sale costs', METHODS, item.cost_method === 'fifo' ? 'fifo' : 'average')
  const baseUnit = textField('Counted in', item.base_unit, { placeholder: 'bottles' })
  const purchaseUnit = textField('Bought by the', item.purchase_unit, { placeholder: 'case' })
  const perPurchase = quantityField('How many are in one', item.per_purchase_milli, {
    disabled: () => !purchaseUnit.held,
    blank: 1000,
  })
  const tracked = checkField('Its lots have to add up to its stock', item.lot_tracked === 1)
  await form({
    title: `How ${itemCode} is kept`,
    body: html`${method}
      <div class="row3">${baseUnit} ${purchaseUnit} ${perPurchase}</div>
      ${tracked}
      ${note('Another way of costing applies from the next sale. What was sold before keeps its cost.')}`,
    also: {
      'Stop counting it': {
        async submit() {
          await api('stock:untrack', { itemCode })
          return ''
        },
        done: `The stock of ${itemCode} is counted no more.`,
        isDanger: true,
      },
    },
    yes: 'Save',
    async submit() {
      await api('units:set', {
        itemCode,
        baseUnit: baseUnit.value,
        purchaseUnit: purchaseUnit.value,
        perPurchase: purchaseUnit.held ? perPurchase.value : 1000,
      })
      await api('lots:track', { itemCode, tracked: tracked.value })
      if (method.value === item.cost_method) return ''
      return (await api('stock:setMethod', { itemCode, method: method.value })).note
    },
    done: (note) => `Saved. ${note}`.trim(),
  })
}
keepingForm.comesTo = 'units:set' as const
