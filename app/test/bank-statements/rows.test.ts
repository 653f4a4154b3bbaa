import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import type { ColumnMapping } from '../../src/core/bank-statements/columns'
import { normalizeRows, type StatementRow } from '../../src/core/bank-statements/rows'
import { withOccurrences } from '../../src/core/banking/duplicates/row-hashes'

const NONE: ColumnMapping = {
  date: 0,
  description: 1,
  amount: null,
  debit: null,
  credit: null,
  direction: null,
  fee: null,
  reference: null,
  balance: null,
  currency: null,
}

const read = (columns: Partial<ColumnMapping>, cells: string[], flipSign = false) => {
  const { rows, errors } = normalizeRows(
    [{ line: 7, cells }],
    { ...NONE, ...columns },
    { headings: cells.map(() => ''), dateOrder: 'dmy', flipSign },
  )
  return errors[0]?.problem ?? rows[0]
}

test.each<[string, Partial<ColumnMapping>, string[], object | string]>([
  [
    'one column',
    { amount: 2, reference: 3 },
    ['5/10/2026', ' Miete ', '-1.200,00', ' 77 '],
    { line: 7, date: '2026-10-05', description: 'Miete', reference: '77', amount: -120_000 },
  ],
  ['money out', { debit: 2, credit: 3 }, ['5/10/2026', '', '12.00', ''], { amount: -1200, reference: '' }],
  ['money in', { debit: 2, credit: 3 }, ['5/10/2026', '', '0.00', '12.00'], { amount: 1200 }],
  // Some banks write a minus even in the column for money out.
  ['money out, with a minus', { debit: 2, credit: 3 }, ['5/10/2026', '', '-12.00', ''], { amount: -1200 }],
  ['both', { debit: 2, credit: 3 }, ['5/10/2026', '', '1', '2'], 'both the debit and the credit column have a value'],
  ['neither', { debit: 2, credit: 3 }, ['5/10/2026'], 'the amount is zero'],
  ['no amount', { amount: 2 }, ['5/10/2026', '', 'see "above"'], 'could not read the amount'],
  ['no date', { amount: 2 }, ['"31/02/2026"', '', '1'], 'could not read the date "\\"31/02/2026\\""'],
])('a row with %s', (_, columns, cells, outcome) => {
  if (typeof outcome === 'string') expect(read(columns, cells)).toBe(outcome)
  else expect(read(columns, cells)).toMatchObject(outcome)
})

test('a file that writes what is spent as a positive number is turned over', () => {
  expect(read({ amount: 2 }, ['5/10/2026', 'Fuel', '50.00'], true)).toMatchObject({ amount: -5000 })
})

test('a payer behind a long purpose is told all the same', () => {
  const cells = ['5/10/2026', 'Invoice 1004 and all that came with it. '.repeat(10), '50.00', 'Tom Hill']
  expect(read({ amount: 2 }, cells)).toMatchObject({
    description: expect.stringMatching(/^Invoice 1004 .{360,390} · Tom Hill$/),
  })
})

const row = (more: Partial<StatementRow> = {}): StatementRow => ({
  date: '2026-10-05',
  description: 'SHELL 4417, Oakfield',
  reference: '',
  amount: -5420,
  ...more,
})
const hashes = (...rows: StatementRow[]) => withOccurrences(3, rows).map(({ hash }) => hash)

test('what a row is known by never changes: hashes in older books have to fit', () => {
  const shaOf = (text: string) => createHash('sha256').update(text).digest('hex')
  expect(
    hashes(row(), row({ description: 'shell 99 OAKFIELD' }), row({ reference: '7' }), row({ fitid: 'F1' })),
  ).toEqual([
    shaOf('3\x002026-10-05\x00shell oakfield\x00-5420\x00\x001'),
    // Numbers in a description don't count, so this row equals the first one, and is the second of its kind.
    shaOf('3\x002026-10-05\x00shell oakfield\x00-5420\x00\x002'),
    shaOf('3\x002026-10-05\x00shell oakfield\x00-5420\x007\x001'),
    shaOf('3\x00fitid\x00F1'),
  ])
  expect(hashes(row({ description: 'a\x07b' }))).toEqual([shaOf('3\x002026-10-05\x00a b\x00-5420\x00\x001')])
})
