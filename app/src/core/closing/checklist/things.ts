/** Goods, and things that are kept for years, which the books seem to lack or to have twice. */
import { assetRegister } from '../../assets/register'
import { type AccountRow, accountByCode, accountById } from '../../ledger/accounts'
import { unitsOf } from '../../ledger/money'
import { countedAsProfit, perhapsTwice } from '../../stockroom/counts/open-counts'
import { listStock, stockCheck } from '../../stockroom/stock'
import type { Check } from './check'

export const THINGS = {
  below_zero: {
    find: (db, { through }) =>
      listStock(db, { asOf: through }, { includeArchived: true })
        .filter(({ onHand }) => onHand < 0)
        .map(({ id, code, onHand }) => ({ id, date: null, what: `${code} stands at ${unitsOf(onHand)}` })),
    one: 'An item stands below zero',
    more: 'items stand below zero',
    detail:
      'More has gone than has come, so some of its cost is missing and the profit is too high. Enter the bill, build or count that is missing: dated by the day on which the goods came, and at the expected price if it is not here yet.',
    screen: 'stock',
  },
  counted_twice: {
    find: (db, { through }) =>
      perhapsTwice(db, { through }).map(({ receiptId: id, broughtOn: date, code, billId, on, qtyMilli }) => ({
        id,
        date,
        what: `${code} came ${billId === null ? 'from a build' : 'with a bill'}, and ${unitsOf(qtyMilli)} had been counted on ${on}`,
      })),
    one: 'A count may have the same goods as a bill or a build',
    more: 'counts may have the same goods as a bill or a build',
    detail: 'They came after they were counted, and nobody has said whether they are there twice.',
    screen: 'stock',
  },
  counted_as_profit: {
    find: (db, period) =>
      countedAsProfit(db, period).map(({ moveId: id, on: date, code, qtyMilli, cents }) => ({
        id,
        date,
        what: `${unitsOf(qtyMilli)} ${code}`,
        cents,
      })),
    one: 'A count has found goods that no bill has brought',
    more: 'counts have found goods that no bill has brought',
    detail: (sum) =>
      `They make ${sum} of profit. Where a bill is still to come, enter it first: dated by the day on which the goods came, and at the expected price if it is not here yet. Otherwise the next period has a loss.`,
    screen: 'stock',
  },
  differing_stock: {
    find: (db, { through }) =>
      stockCheck(db, { asOf: through })
        .rows.filter(({ agrees }) => !agrees)
        .map(({ code, name, difference: cents }) => {
          return { id: accountByCode(db, code)?.id ?? 0, date: null, what: `${code} ${name}`, cents }
        }),
    one: 'A stock account does not agree with its goods',
    more: 'stock accounts do not agree with their goods',
    detail:
      "Something other than a bill or a sale has reached it, such as a vendor's credit for goods that a count had missed before. The screen “Stock” says what to do.",
    screen: 'stock',
  },
  differing_assets: {
    // What agrees by now was only posted later than it was recorded.
    find: (db, { through }) =>
      assetRegister(db).agrees
        ? []
        : assetRegister(db, { asOf: through }).lacking.map(({ accountId: id, cents }) => {
            const { code, name } = accountById(db, id) as AccountRow
            return { id, date: null, what: `${code} ${name}`, cents: Math.abs(cents) }
          }),
    one: 'An account does not agree with the register of fixed assets',
    more: 'accounts do not agree with the register of fixed assets',
    detail:
      'Something was bought, sold or depreciated in only one of them, or twice in your books. The screen “Fixed assets” says what to do.',
    screen: 'assets',
  },
} satisfies Record<string, Check>
