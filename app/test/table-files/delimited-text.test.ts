import { expect, test } from 'vitest'
import { parseRows, sniffDelimiter } from '../../src/core/table-files/delimited-text'
import { readTable } from '../../src/core/table-files/headings'
import { rowsToCsv } from '../../src/core/table-files/table-text'

test('a cell in quotes may hold anything, and every row knows its line', () => {
  const text = '\uFEFFa,"b, ""c""\r\nd"\r\n\r\n , \r\n="0,7",  3" pipe\r\n"",4" pipe\r\nlast'
  expect(parseRows(text)).toEqual([
    { line: 1, cells: ['a', 'b, "c"\r\nd'] },
    { line: 5, cells: ['=0,7', '  3" pipe'] },
    { line: 6, cells: ['', '4" pipe'] },
    { line: 7, cells: ['last'] },
  ])
})

test('rows come back from the text they were written to', () => {
  const rows = [
    { line: 1, cells: ['a,b', 'say "c"', ''] },
    { line: 2, cells: ['', '1\r\n2', ' 3 '] },
  ]
  expect(parseRows(rowsToCsv(rows)).map(({ cells }) => cells)).toEqual(rows.map(({ cells }) => cells))
})

test.each([
  [',', 'Date,Text,Amount\n01/02/2026,a;b;c,1.00'],
  [';', 'Datum;Text;Betrag\n01.02.2026;Miete, Strom;1.200,00'],
  ['\t', 'Date\tAmount\n01/02/2026\t1,200.00'],
  ['|', 'Date|Amount\n01/02/2026|1,200.00'],
  [';', 'Girokonto\n\nKonto;123\nDatum;Betrag;Saldo\n01.02.2026;1,00;5,00\n02.02.2026;2,00;7,00'],
  [',', 'Checking\n1 May; 31 May\nDate,Text,Amount\n01/02/2026,a,1.00'],
  [',', 'one line'],
])('"%s" delimits %j', (delimiter, text) => {
  expect(sniffDelimiter(text)).toBe(delimiter)
})

test.each([
  [
    'below a preamble',
    'Account,1234\n\n\n1 May 2026,31 May 2026\nDate,Text,Amount\n1/5/2026,Rent,5.00\n2/5/2026,Tax,',
    5,
  ],
  [
    'below a title filled up with empty cells',
    'Acme,,,\nTrial balance,,,\n,,Debit,Credit\n,Cash,5.00,\n,Sales,,5.00',
    3,
  ],
  ['in a list without any figures', 'Name,Phone,City\nAda,,Leeds\nBen,555-0100,\n', 1],
  ['in the first row, when none looks like one', '1,2\n3,4', 1],
])('the headings are found %s', (_, text, line) => {
  expect(readTable(text)?.headerLine).toBe(line)
})

test('a text with nothing in it has no table', () => {
  expect(readTable('\n , \n')).toBeNull()
})
