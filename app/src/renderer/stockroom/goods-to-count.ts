/** After a document that does not change the stock, offers to count the items on it. */
import {
  actions,
  apiIfMay,
  button,
  type Dialog,
  html,
  list,
  mayAsk,
  modal,
  note,
  opens,
  panel,
  qty,
  signed,
} from '../frame'
import { type CountReason, countForm } from './count-form'

interface Goods {
  code: string
  name: string
}

declare module '../screens' {
  interface Actions {
    /** `why` explains why the document has not changed the stock. The counts take over its day and its words. */
    countGoods: Dialog<[goods: Goods[], why: string, document: CountReason]>
  }
}

async function countGoods(goods: Goods[], why: string, document: CountReason): Promise<void> {
  if (!goods.length) return
  await modal(async () => {
    const stock = await apiIfMay('stock:list')
    const onHand = (code: string) => stock?.find((item) => item.code === code)?.onHand
    return {
      title: 'Count the goods',
      body: html`${note(
        html`${why} ${!mayAsk(countForm.comesTo) && 'Tell whoever keeps the stock: your role does not count it.'}`,
        'warn',
      )}
        ${panel(
          '',
          list({
            label: 'Goods to count',
            rows: goods,
            columns: [
              { head: 'Code', class: 'code', cell: ({ code }) => code },
              { head: 'Item', cell: ({ name }) => name },
              { head: 'On hand in the books', class: 'n', cell: ({ code }) => stock && signed(onHand(code) ?? 0, qty) },
              { head: '', class: 'acts', cell: (item) => button('Count', opens(countForm, item, document), 'sm') },
            ],
          }),
        )}`,
    }
  })
}
countGoods.comesTo = 'items:list' as const

actions.countGoods = countGoods
