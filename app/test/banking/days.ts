/** Random events in banking. */
import { belongings } from '../../src/core/banking/belonging'
import { ignoreBankRow, postBankRow, restoreBankRow } from '../../src/core/banking/deciding'
import { commitImport } from '../../src/core/banking/importing'
import { accountByCode } from '../../src/core/ledger/accounts'
import { anyId, POSTING, type RoomDays } from '../chance'
import { sum } from '../plain-sums'

export const happenings: RoomDays['happenings'] = {
  'a statement': {
    often: 2,
    happen(db, by) {
      const accountId = accountByCode(db, by.pick(['1000', '2100']))?.id ?? 0
      // Few different dates, texts and amounts, so that many rows are already known.
      const rows = by.some(() => ({
        date: `2025-03-0${1 + by.below(9)}`,
        description: by.pick(['Rent', 'Chance']),
        reference: '',
        amount: by.pick([-500, 500, 1]),
      }))
      commitImport(db, { accountId, rows, sourceName: 'Chance' })
    },
  },
  'a row of a statement posted': {
    often: 3,
    happen: (db, by) =>
      void postBankRow(db, {
        rowId: anyId(db, by, 'bank_rows', 'new'),
        categoryCode: by.pick(['6600', '4000', '5000']),
      }),
    earns: ['No imported row 0', ...POSTING],
  },
  'a row of a statement set aside': {
    often: 1,
    happen: (db, by) => void ignoreBankRow(db, { rowId: anyId(db, by, 'bank_rows', 'new'), reason: 'Chance' }),
    earns: ['No imported row 0'],
  },
  'a row of a statement set aside for the entry that has its money': {
    often: 1,
    happen(db) {
      // Whatever entry a row seems to belong to is accepted for it.
      const [known] = [...belongings(db)].filter(([, { entryId }]) => entryId !== null)
      if (known) ignoreBankRow(db, { rowId: known[0], entryId: known[1].entryId })
    },
  },
  'a row of a statement put back': {
    often: 1,
    happen: (db, by) => void restoreBankRow(db, { rowId: anyId(db, by, 'bank_rows', 'ignored') }),
    earns: ['No imported row 0'],
  },
}

export const counts = ['SELECT COUNT(*) FROM import_batches', "SELECT COUNT(*) FROM bank_rows WHERE status = 'posted'"]

export const tieBacks: RoomDays['tieBacks'] = {
  'what the bank said': (db, asOf) => [
    sum(db, "SELECT SUM(amount_cents) FROM bank_rows WHERE status = 'posted' AND txn_date <= @asOf", { asOf }),
    sum(
      db,
      `SELECT SUM(debit_cents) - SUM(credit_cents)
       FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN accounts a ON a.id = l.account_id
       WHERE e.source = 'import' AND a.code IN ('1000', '2100') AND e.entry_date <= @asOf`,
      { asOf },
    ),
  ],
}
