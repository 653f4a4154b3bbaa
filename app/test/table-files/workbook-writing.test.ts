import { expect, test } from 'vitest'
import { cellRef, columnOf, excelDate, ROWS_MAX, serialToIso } from '../../src/core/table-files/grid'
import type { Worksheet } from '../../src/core/table-files/sheet-writing'
import { STYLE } from '../../src/core/table-files/style-sheet'
import { readWorkbook } from '../../src/core/table-files/workbook'
import { safeSheetName, workbook } from '../../src/core/table-files/workbook-writing'
import { unzip } from '../../src/core/table-files/zip'

const dated = (date: string) => ({ v: excelDate(date), s: STYLE.date })

test('what is written reads back the same, whatever stands in it', async () => {
  const written = await workbook([
    {
      name: 'Q1: Sales/Costs [final]',
      rows: [
        ['Café <Solvej> & "Søn"', "  Fishmongers' ", 'Two\nlines'],
        [],
        [dated('2026-03-31T23:00'), dated('1900-03-01'), -1234.5, 0, true, false],
        ['', null, { v: '' }, { v: 8.25, f: 'SUM(A1:B1)' }, { v: 'in balance', f: 'IF(A1<B1,"in balance","")' }],
        ['bell\u0007 half\ud83d \ufffe', `${'x'.repeat(32_766)}😀 and on`],
      ],
    },
    { rows: [['alone']] },
  ])
  const { sheets } = readWorkbook(written)
  expect(sheets.map(({ name, rows }) => [name, rows.map(({ line, cells }) => [line, ...cells])])).toEqual([
    [
      'Q1 Sales Costs final',
      [
        [1, 'Café <Solvej> & "Søn"', "  Fishmongers' ", 'Two\nlines'],
        [3, '2026-03-31', '1900-03-01', '-1234.5', '0', 'TRUE', 'FALSE'],
        [4, '', '', '', '8.25', 'in balance'],
        [5, 'bell half ', 'x'.repeat(32_766)],
      ],
    ],
    ['Sheet2', [[1, 'alone']]],
  ])
})

test('a sheet has its widths, its frozen headings, and formulas with what they come to', async () => {
  const sheet: Worksheet = {
    columns: [12, 8.5],
    freeze: 9,
    rows: [[{ v: 'in balance', f: 'IF(A1<1,"in balance","")', s: STYLE.bold }, { v: 7, f: 'A1' }, { f: 'A2' }]],
  }
  const bytes = await workbook([sheet])
  expect(await workbook([sheet])).toEqual(bytes)
  expect(unzip(bytes)('xl/worksheets/sheet1.xml')?.toString().split('>').slice(2).join('>')).toBe(
    '<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>' +
      '<sheetViews><sheetView workbookViewId="0"><pane ySplit="9" topLeftCell="A10" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>' +
      '<cols><col min="1" max="1" width="12" customWidth="1"/><col min="2" max="2" width="8.5" customWidth="1"/></cols>' +
      '<sheetData><row r="1">' +
      '<c r="A1" s="1" t="str"><f>IF(A1&lt;1,&quot;in balance&quot;,&quot;&quot;)</f><v>in balance</v></c>' +
      '<c r="B1"><f>A1</f><v>7</v></c><c r="C1"><f>A2</f></c>' +
      '</row></sheetData><pageSetup orientation="portrait" fitToHeight="0"/></worksheet>',
  )
})

test('a long text goes on in further lines over its columns, so that it makes no printed page wider', async () => {
  const bytes = await workbook([
    { columns: [12, 8], rows: [['Cash'], [{ v: 'Summed from the journal. ', across: 2 }]] },
  ])
  expect(unzip(bytes)('xl/worksheets/sheet1.xml')?.toString()).toMatch(
    /<row r="2" ht="30" customHeight="1">.*<\/sheetData><mergeCells count="1"><mergeCell ref="A2:B2"\/><\/mergeCells>/,
  )
})

test('sheets that no program would open are refused', async () => {
  await expect(workbook([])).rejects.toThrow('A workbook needs at least one sheet.')
  await expect(workbook(['Summary', 'summary'].map((name) => ({ name, rows: [] })))).rejects.toThrow(
    'Two sheets are both called "summary".',
  )
  const rows = Array<[]>(ROWS_MAX + 1).fill([])
  await expect(workbook([{ name: 'GL detail', rows }])).rejects.toThrow('The sheet "GL detail" would be too long')
})

test('columns are counted by letters, and days from 1900', () => {
  for (const [column, name] of [
    [1, 'A7'],
    [26, 'Z7'],
    [27, 'AA7'],
    [702, 'ZZ7'],
    [703, 'AAA7'],
  ] as const) {
    expect([cellRef(column, 7), columnOf(name)]).toEqual([name, column - 1])
  }
  expect([excelDate('2024-01-01'), serialToIso(45_292), excelDate('soon')]).toEqual([45_292, '2024-01-01', null])
})

test('a tab shows 31 characters of a name, and a number where nothing is left of it', () => {
  expect([safeSheetName(' [?] ', 2), safeSheetName('x'.repeat(40)).length]).toEqual(['Sheet3', 31])
})
