import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { looksLikeOfx, ofxAmount, ofxDate, parseOfx } from '../../src/core/bank-statements/ofx'

const sgml = readFileSync(`${import.meta.dirname}/three-accounts.ofx`, 'utf8')
/** The same file in the newer form of OFX, which closes every element. */
const xml = sgml.replace(/<(\w+)>([^<\n]+)/g, '<$1>$2</$1>')

test.each([
  ['older', sgml],
  ['newer', xml],
])('every statement is read in the %s form, those of bank accounts first', (_, text) => {
  expect(parseOfx(text)).toMatchObject([
    {
      kind: 'bank',
      accountType: 'CHECKING',
      accountId: '00994410',
      start: '2026-10-01',
      end: '2026-10-31',
      balance: 881_244,
      balanceDate: '2026-10-31',
      rows: [
        { line: 1, date: '2026-10-05', description: 'NORTHSIDE FUEL PUMP 7', amount: -44_000, fitid: 'A&amp;1' },
        { line: 2, date: '2026-10-08', description: 'BARNES & NOBLE', reference: '1021', amount: -128_450 },
        { line: 3, date: '2026-10-31', description: 'INTEREST', amount: 1 },
      ],
    },
    { kind: 'bank', accountType: 'SAVINGS', start: null, balance: null, rows: [], errors: [] },
    { kind: 'card', accountType: '', rows: [{ description: 'ACME, Invoice 12', amount: -2500 }] },
  ])
})

const transactions = (...written: string[]) =>
  `<OFX><BANKTRANLIST>${written.map((each) => `<STMTTRN>${each}</STMTTRN>`).join('')}</BANKTRANLIST>`

test('what cannot be read is told with its place, and the rest is read', () => {
  const [{ rows, errors } = { rows: [], errors: [] }] = parseOfx(
    transactions(
      '<DTPOSTED>20261305<TRNAMT>1',
      '<DTPOSTED>20261005<TRNAMT>x',
      '<DTPOSTED>20261005<TRNAMT>0.00',
      '<DTPOSTED>20261005<TRNAMT>1<NAME>LONG NAME<MEMO>long',
    ),
  )
  expect(errors.map(({ line, problem }) => [line, problem])).toEqual([
    [1, 'no usable date on the transaction'],
    [2, 'could not read the amount'],
    [3, 'the amount is zero'],
  ])
  expect(rows).toMatchObject([{ line: 4, description: 'LONG NAME' }])
  expect(() => parseOfx('Date,Amount')).toThrow('That does not look like an OFX or QFX file')
  expect(() => parseOfx('<OFX></OFX>')).toThrow('That OFX file has no statement in it')
  expect(looksLikeOfx('<?xml version="1.0"?><ofx version="203">')).toBe(true)
})

test.each([
  ['-440.00', -44_000],
  ['1.284,50', 128_450],
  ['1,284', 128_400],
  ['10.005', 1001],
  ['(25.00)', -2500],
  ['', null],
])('the amount %j is %j cents', (text, cents) => expect(ofxAmount(text)).toBe(cents))

test('a date is the day that the bank wrote', () => {
  const dates = ['20261005120000.000[-5:EST]', '20261305', '20260230', '2026'].map(ofxDate)
  expect(dates).toEqual(['2026-10-05', null, null, null])
})
