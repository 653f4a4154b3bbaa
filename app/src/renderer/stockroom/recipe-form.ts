/** The dialog that defines what an item is made of. */
import type { AssemblyView, Component } from '../../core/stockroom/recipes/assemblies'
import type { ComponentInput } from '../../core/stockroom/recipes/defining'
import {
  accountsOf,
  amountField,
  api,
  byCode,
  type Choice,
  comboField,
  editing,
  form,
  html,
  note,
  optional,
  quantityField,
  read,
  textField,
  typedLines,
} from '../frame'

/** A component is either an item or an account for a cost. */
interface Source {
  itemCode: string | null
  accountCode: string | null
}

export async function recipeForm(product: { id: number; code: string }, recipe?: AssemblyView): Promise<void> {
  const items = (await api('stock:list')).filter(({ id }) => id !== product.id)
  const sources: Choice<Source>[] = [
    ...byCode(items).map((item) => ({ ...item, value: { itemCode: item.value, accountCode: null } })),
    ...byCode(accountsOf('expense')).map((account) => ({
      ...account,
      value: { itemCode: null, accountCode: account.value },
    })),
  ]
  const typed = {
    yieldQty: quantityField('One build makes', recipe?.yield_milli ?? 1000),
    note: textField('Note', recipe?.note, { placeholder: 'optional' }),
  }
  const components = typedLines({
    label: 'Components',
    add: 'Add a part',
    presets: recipe?.components.map(presetOf),
    line: (preset?: ComponentInput) => newComponent(sources, preset),
  })
  const asked = () => ({
    ...read(typed),
    components: components.typed.map(({ source, ...component }) => ({ ...source, ...component })),
  })
  const edit = editing(asked, { ...typed, components })
  await form({
    title: `${product.code}: what it is made of`,
    body: html`<div class="row2">${typed.yieldQty} ${typed.note}</div>
      ${components}
      ${note(
        'A part leaves the shelf at what it cost. For an hour of labour, choose the expense account that it was charged to and say what it comes to: that much moves into the product.',
      )}`,
    yes: 'Save the recipe',
    submit: () =>
      recipe
        ? edit.save((changes) => api('asm:define', { itemCode: product.code, ...changes }))
        : api('asm:define', { itemCode: product.code, ...asked() }),
    done: 'Recipe saved.',
  })
}
recipeForm.comesTo = 'asm:define' as const

const presetOf = ({ item_code, account_code, description, qty_milli, cost_cents }: Component): ComponentInput => ({
  itemCode: item_code,
  accountCode: account_code,
  description,
  qty: qty_milli,
  cost: cost_cents,
})

function newComponent(sources: Choice<Source>[], preset?: ComponentInput) {
  const chosen = sources.find(
    ({ value }) => value.itemCode === preset?.itemCode && value.accountCode === preset.accountCode,
  )
  const source = comboField('Part, or expense account', sources, chosen?.value)
  return {
    source,
    description: optional(textField('Description', preset?.description, { placeholder: 'its name' })),
    qty: quantityField('Qty', preset?.qty ?? 1000),
    cost: amountField('Cost', preset?.cost || null, {
      placeholder: '0.00',
      least: 0,
      blank: 0,
      disabled: () => !source.valueIfAny?.accountCode,
    }),
  }
}
