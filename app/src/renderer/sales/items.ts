/** The list of items that the business sells, and the dialog that adds one. */
import {
  accountField,
  accountFor,
  accountsOf,
  actions,
  amountField,
  api,
  button,
  checkField,
  type Dialog,
  empty,
  form,
  html,
  list,
  modal,
  money,
  opens,
  read,
  textField,
} from '../frame'

declare module '../screens' {
  interface Actions {
    newItem: Dialog
  }
}

export const itemsForm = (): Promise<void> =>
  modal(async () => ({
    title: 'Items',
    body: list({
      label: 'Items',
      rows: await api('items:list'),
      columns: [
        { head: 'Code', class: 'code', cell: (item) => item.code },
        { head: 'Name', cell: (item) => item.name },
        { head: 'Revenue account', class: 'dim', cell: (item) => `${item.revenue_code} ${item.revenue_name}` },
        { head: 'Tax', class: 'state dim', cell: (item) => (item.taxable ? 'taxed' : '') },
        { head: 'Price', class: 'n', cell: (item) => money(item.unit_price_cents) },
      ],
      empty: empty('No items yet.', 'Add what you sell often, and an invoice line fills itself in.'),
    }),
    buttons: button('New item', opens(newItem), 'primary'),
  }))
itemsForm.comesTo = 'items:list' as const

function newItem(): Promise<number | null> {
  const typed = {
    code: textField('Code', '', { placeholder: 'SOURDOUGH' }),
    unitPrice: amountField('Price', null, { placeholder: '0.00', least: 0, blank: 0 }),
    name: textField('Name', '', { placeholder: 'Sourdough loaf, 800 g' }),
    revenueAccountCode: accountField('Revenue account', accountFor('sales')?.code, accountsOf('revenue')),
    taxable: checkField('Sales tax is charged on it', true),
  }
  return form({
    title: 'New item',
    body: html`<div class="row2">${typed.code} ${typed.unitPrice}</div>
      ${typed.name} ${typed.revenueAccountCode} ${typed.taxable}`,
    yes: 'Create',
    submit: () => api('items:create', read(typed)),
    done: 'Item added.',
  })
}
newItem.comesTo = 'items:create' as const

actions.newItem = newItem
