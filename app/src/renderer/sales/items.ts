/** What the business sells, and the dialog that adds to it. */
import {
  accountsOf,
  actions,
  amountInput,
  api,
  byCode,
  centsOf,
  checkBox,
  checked,
  closeModal,
  drawList,
  empty,
  field,
  html,
  modal,
  money,
  need,
  onClick,
  redraw,
  run,
  select,
  textInput,
  toast,
  value,
} from '../frame'

export async function itemsForm(): Promise<void> {
  const items = await api('items:list')
  modal(
    'Items',
    html`<div class="sheet-list" id="items"></div>`,
    html`<button class="btn" data-close>Close</button><button class="btn primary" id="newItem">New item</button>`,
  )
  onClick('#newItem', () => newItem(itemsForm))
  drawList(need('#items'), {
    label: 'Items',
    rows: items,
    columns: [
      { head: 'Code', class: 'code', width: '120px', cell: (item) => item.code },
      { head: 'Name', cell: (item) => item.name },
      {
        head: 'Revenue account',
        class: 'dim',
        width: '20%',
        cell: (item) => `${item.revenue_code} ${item.revenue_name}`,
      },
      { head: 'Tax', class: 'dim', width: '70px', cell: (item) => (item.taxable ? 'taxed' : '') },
      { head: 'Price', class: 'n', cell: (item) => money(item.unit_price_cents) },
    ],
    empty: empty('No items yet.', 'Add what you sell often, and an invoice line fills itself in.'),
  })
}

export function newItem(goBack: () => unknown = toScreen): void {
  modal(
    'New item',
    html`<div class="narrow">
      <div class="row2">
        ${field('Code', textInput('itCode', '', { placeholder: 'SOURDOUGH' }))}
        ${field('Price', amountInput('itPrice', null, { placeholder: '0.00' }))}
      </div>
      ${field('Name', textInput('itName', '', { placeholder: 'Sourdough loaf, 800 g' }))}
      ${field('Revenue account', select('itAccount', byCode(accountsOf('revenue'))))}
      ${checkBox('itTaxed', 'Sales tax is charged on it', true)}
    </div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="itCreate">Create</button>`,
  )
  onClick('#itCreate', async () => {
    const unitPrice = value('#itPrice') ? centsOf('#itPrice') : 0
    if (unitPrice === null) throw new Error('That price cannot be read.')
    await run('items:create', {
      code: value('#itCode'),
      name: value('#itName'),
      unitPrice,
      revenueAccountCode: value('#itAccount'),
      taxable: checked('#itTaxed'),
    })
    toast('Item added.')
    await goBack()
  })
}

function toScreen(): void {
  closeModal()
  redraw()
}

actions.newItem = () => newItem()
