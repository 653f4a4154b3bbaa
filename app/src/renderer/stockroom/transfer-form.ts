/** The dialog that moves goods between locations. */
import {
  api,
  byId,
  comboField,
  dateField,
  form,
  html,
  note,
  quantityField,
  read,
  selectField,
  textField,
} from '../frame'

export async function transferForm(): Promise<void> {
  const [locations, items, usual] = await Promise.all([api('loc:list'), api('stock:list'), api('loc:default')])
  if (!items.length) throw new Error('No items are tracked yet, so there is nothing to move.')
  const from = usual ?? locations[0]
  const into = locations.find(({ id }) => id !== from?.id)
  const typed = {
    itemId: comboField('What', byId(items), items.length === 1 ? items[0]?.id : null),
    fromLocationId: selectField('Out of', byId(locations), from?.id),
    toLocationId: selectField('Into', byId(locations), into?.id),
    qtyMilli: quantityField('How many', 1000),
    date: dateField('Date'),
    note: textField('Note', '', { placeholder: 'optional' }),
  }
  await form({
    title: 'Move stock',
    body: html`${typed.itemId}
      <div class="row2">${typed.fromLocationId} ${typed.toLocationId}</div>
      <div class="row2">${typed.qtyMilli} ${typed.date}</div>
      ${typed.note}
      ${note(
        'A transfer is two rows that sum to nothing: out of one place and into another, with the same quantity and the same value. It posts no journal entry and changes no valuation, because nothing was bought and nothing was sold. With a date in a closed period, it counts from the first open day on.',
      )}`,
    yes: 'Move it',
    submit: () => api('loc:transfer', read(typed)),
    done: 'Moved. Nothing was posted.',
  })
}
transferForm.comesTo = 'loc:transfer' as const
