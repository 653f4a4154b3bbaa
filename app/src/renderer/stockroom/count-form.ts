/** The dialog for entering a stock count. */
import {
  accountsOf,
  amountField,
  api,
  dateField,
  follow,
  form,
  html,
  live,
  nameFor,
  note,
  ownAccountField,
  part,
  qty,
  quantityField,
  textField,
  today,
} from '../frame'

export async function countForm({ code }: { code: string }): Promise<void> {
  /** The date of the figures in `stock`. */
  let shownOf = today()
  let stock = await api('stock:item', { itemCode: code, asOf: shownOf })
  /** Whether the person has to enter a cost, because the books have none for the counted goods. */
  const asksCost = () => stock.onHand <= 0 || stock.value <= 0
  const areFirst = () => asksCost() && stock.lastCost === null
  const expected = () => Math.max(0, stock.onHand)
  const counted = quantityField('Counted', expected())
  const date = dateField('Date', shownOf, { typing: () => there.refresh() })
  const unitCost = amountField('What one of them cost', stock.lastCost, {
    placeholder: '0.00',
    least: 0,
    hidden: () => !asksCost(),
  })
  const account = ownAccountField('Write the difference to', 'costOfSales', accountsOf('expense'), {
    hidden: areFirst,
  })
  const reason = textField('Why', '', { placeholder: 'quarterly stock count' })

  /**
   * Loads the stock of the chosen date. Its quantity is suggested as the count, unless the person has typed another.
   */
  const there = part(async () => {
    const asOf = date.valueIfAny
    const found = asOf && asOf !== shownOf ? await api('stock:item', { itemCode: code, asOf }) : null
    if (asOf && found && date.valueIfAny === asOf) {
      const isUntouched = counted.valueIfAny === expected()
      ;[stock, shownOf] = [found, asOf]
      if (isUntouched) counted.value = expected()
      if (!unitCost.held) unitCost.value = stock.lastCost
      follow()
    }
    return html`<p class="dim">
      The system says there ${stock.onHand === 1000 ? 'is' : 'are'} <b>${qty(stock.onHand)}</b>${shownOf !== today() && ` on ${shownOf}`}.
      Type what is actually there.
    </p>`
  })
  await form({
    title: `Count ${code}`,
    body: html`${there}
      <div class="row3">${counted} ${date} ${unitCost}</div>
      ${account} ${reason}
      ${live(() =>
        note(
          areFirst()
            ? html`<b>These are the first that the books hear of.</b> What ${stock.inventory_code} ${stock.inventory_name}
                holds already is taken for them. The rest is what the owner brought in, and goes to
                ${nameFor('capital')}.`
            : 'Stock that has gone is an expense. Leaving it on the balance sheet overstates what the business owns and what it earned.',
        ),
      )}`,
    yes: 'Record the count',
    // After another date was chosen, the count has to wait until the figures of that day have arrived.
    isReady: () => date.valueIfAny === null || date.valueIfAny === shownOf,
    submit: () =>
      api('stock:adjust', {
        itemCode: code,
        countedMilli: counted.value,
        date: date.value,
        reason: reason.value,
        accountCode: areFirst() ? null : account.value,
        unitCost: asksCost() && counted.value ? unitCost.value : null,
      }),
    done: (count) =>
      count.changed && count.value !== 0 && count.entryId === null
        ? 'Counted. Nothing was posted: the stock account had it already.'
        : 'Counted.',
  })
}
countForm.comesTo = 'stock:adjust' as const
