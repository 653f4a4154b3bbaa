import { expect, test } from 'vitest'
import { allTables } from '../../src/core/all-rooms/all-tables'
import { insert, rows, transact } from '../../src/core/ledger/books'
import { newBooks } from '../books'

test('a file notes what a program has to know together with the first row that means it', () => {
  const db = newBooks()
  db.pragma('foreign_keys = OFF')
  const noted = () => rows(db, 'SELECT name FROM must_know')
  const addLine = (more: object) =>
    insert(db, 'deposit_lines', { deposit_id: 1, account_id: 1, amount_cents: 1, ...more })
  addLine({})
  expect(() =>
    transact(db, () => {
      addLine({ refund_id: 1 })
      throw new Error('not kept')
    }),
  ).toThrow('not kept')
  expect(noted()).toEqual([])
  addLine({ refund_id: 1 })
  addLine({ refund_id: 2 })
  expect(noted()).toEqual([{ name: 'refunds on slips' }])
})

test('each change looks for such rows in an index, however many others there are', () => {
  const db = newBooks()
  const plans = Object.entries(allTables).flatMap(([table, { mustKnow = {} }]) =>
    Object.values(mustKnow).flatMap((where) =>
      rows<{ detail: string }>(db, `EXPLAIN QUERY PLAN SELECT 1 FROM ${table} WHERE ${where}`),
    ),
  )
  expect(plans.filter(({ detail }) => !detail.includes(' INDEX '))).toEqual([])
})
