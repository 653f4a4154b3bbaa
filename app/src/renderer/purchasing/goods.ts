/** The field for goods on a line of a bill or an order. Choosing some fills in the rest of the line. */
import type { Answer } from '../../api'
import { byCode, comboField, type Field, optional, state, type textField } from '../frame'

export type Item = Answer<'items:list'>[number]

/** Null if no items have their stock counted: then the lines need no such field. */
export const goodsField = (goods: Item[]) => (goods.length ? optional(comboField('Item', byCode(goods))) : null)

/** The unit in which the chosen goods are counted, such as "kg". A bill may name another, such as sacks. */
export const unitOf = (itemCode: Field<string | null> | null, goods: Item[]): string =>
  goods.find(({ code }) => code === itemCode?.valueIfAny)?.base_unit ?? ''

interface GoodsLine {
  itemCode: ReturnType<typeof goodsField>
  description: ReturnType<typeof textField>
  accountCode: Field<string | null>
}

/** Fills in what the goods are called and their stock account, and the usual account again if they are taken out. */
export function followGoods(
  { itemCode, description, accountCode }: GoodsLine,
  goods: Item[],
  usual: string | null,
): void {
  let chosen: Item | undefined
  itemCode?.whenChanged(({ valueIfAny }) => {
    const before = chosen
    chosen = goods.find(({ code }) => code === valueIfAny)
    // Goods count as an asset until they are sold, so their line goes to the stock account.
    if (chosen) accountCode.value = stockAccountOf(chosen)
    else if (before) accountCode.value = usual
    if (chosen && (!description.held || description.held === before?.name)) description.value = chosen.name
  })
}

const stockAccountOf = ({ inventory_account_id }: Item): string | null =>
  state.accounts.find(({ id }) => id === inventory_account_id)?.code ?? null
