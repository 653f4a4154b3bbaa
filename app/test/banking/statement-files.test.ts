import { expect, test } from 'vitest'
import { guessMapping, inspectFile, inspectRows } from '../../src/core/banking/statement-files'
import { shaOfText } from '../../src/core/fingerprint'

test('a statement tells its columns, the order of its dates and its first rows', () => {
  const text =
    'Girokonto\n\nDate;Payee;Amount;Balance\n13.10.2026;Miete;-1.200,00;5,00\n05.10.2026;Lohn;900,00;905,00\n'
  expect(inspectFile(text, { sourceName: 'giro.csv' })).toEqual({
    sourceName: 'giro.csv',
    delimiter: ';',
    headerIndex: 1,
    headerLine: 3,
    columns: ['Date', 'Payee', 'Amount', 'Balance'],
    mapping: { date: 0, description: 1, amount: 2, debit: null, credit: null, reference: null, balance: 3 },
    dateOrder: { order: 'dmy', reason: 'a day above 12 appears first in 1 row(s)' },
    rows: [
      { line: 4, cells: ['13.10.2026', 'Miete', '-1.200,00', '5,00'] },
      { line: 5, cells: ['05.10.2026', 'Lohn', '900,00', '905,00'] },
    ],
    rowCount: 2,
    sample: [
      ['13.10.2026', 'Miete', '-1.200,00', '5,00'],
      ['05.10.2026', 'Lohn', '900,00', '905,00'],
    ],
    fileSha: shaOfText(text),
  })
  expect(() => inspectFile(' \n')).toThrow('That file has no rows in it.')
})

test('the empty rows of a sheet are no rows of the statement', () => {
  const rows = [['Text', 'Sum'], ['', ''], ['Rent', '5.00'], []].map((cells, index) => ({ line: index + 1, cells }))
  expect(inspectRows(rows)).toMatchObject({
    rowCount: 1,
    dateOrder: { order: null, reason: 'no date column was found' },
  })
})

const NONE = { date: null, description: null, amount: null, debit: null, credit: null, reference: null, balance: null }

test.each([
  ['Date, Value Date, Details, Debit Amount, Credit Amount', { date: 0, description: 2, debit: 3, credit: 4 }],
  ['Posting date, Memo, Credit/Debit Amount, Check', { date: 0, description: 1, amount: 2, reference: 3 }],
  ['Paid out, Paid in, Balance', { debit: 0, credit: 1, balance: 2 }],
  // The rows tell what the headings don't.
  ['Wann, Nr, Was, Soll, Haben', { date: 0, description: 2, amount: 4 }],
])('the columns %j are recognised', (headings, mapping) => {
  const sample = Array(5).fill(['5/10/2026', '77', 'Miete Oktober', '1.00', '2.00'])
  expect(guessMapping(headings.split(','), sample)).toEqual({ ...NONE, ...mapping })
})
