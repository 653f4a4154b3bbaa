/** The looks of cells in the workbooks that the program writes. */

interface Look {
  /** The format for numbers: one of those below, or one that is built into every spreadsheet program. */
  format?: number
  font?: number
  fill?: number
  border?: number
  inside?: string
}

const MONEY = 164
const DATE = 165
const PERCENT = 10

const LOOKS = {
  plain: {},
  bold: { font: 1 },
  money: { format: MONEY },
  moneyBold: { format: MONEY, font: 1 },
  date: { format: DATE },
  header: { font: 4, fill: 2, border: 1 },
  title: { font: 3 },
  muted: { font: 2 },
  percent: { format: PERCENT },
  moneyTotal: { format: MONEY, font: 1, border: 2 },
  wrap: { inside: '<alignment wrapText="1" vertical="top"/>' },
  mutedWrap: { font: 2, inside: '<alignment wrapText="1" vertical="top"/>' },
} satisfies Record<string, Look>

/** The number of each look, by which cells refer to it. */
export const STYLE = Object.fromEntries(Object.keys(LOOKS).map((name, place) => [name, place])) as Record<
  keyof typeof LOOKS,
  number
>

function formatOf({ format = 0, font = 0, fill = 0, border = 0, inside }: Look): string {
  const isOwn = Object.entries({ NumberFormat: format, Fill: fill, Border: border, Alignment: inside })
    .filter(([, own]) => own)
    .map(([what]) => ` apply${what}="1"`)
    .join('')
  const number = `numFmtId="${format}"`.padEnd('numFmtId="164"'.length)
  const tag = `xf ${number} fontId="${font}" fillId="${fill}" borderId="${border}" xfId="0"${isOwn}`
  return inside ? `  <${tag}>${inside}</xf>` : `  <${tag}/>`
}

/** The content of the workbook's style sheet, without the surrounding tag. */
export const STYLE_SHEET = `<numFmts count="2">
  <numFmt numFmtId="${MONEY}" formatCode="#,##0.00;[Red]\\(#,##0.00\\)"/>
  <numFmt numFmtId="${DATE}" formatCode="yyyy\\-mm\\-dd"/>
</numFmts>
<fonts count="5">
  <font><sz val="11"/><name val="Calibri"/></font>
  <font><b/><sz val="11"/><name val="Calibri"/></font>
  <font><sz val="11"/><color rgb="FF6B7280"/><name val="Calibri"/></font>
  <font><b/><sz val="14"/><name val="Calibri"/></font>
  <font><b/><sz val="11"/><color rgb="FFFFFFFF"/><name val="Calibri"/></font>
</fonts>
<fills count="3">
  <fill><patternFill patternType="none"/></fill>
  <fill><patternFill patternType="gray125"/></fill>
  <fill><patternFill patternType="solid"><fgColor rgb="FF15563F"/><bgColor indexed="64"/></patternFill></fill>
</fills>
<borders count="3">
  <border><left/><right/><top/><bottom/><diagonal/></border>
  <border><left/><right/><top/><bottom style="thin"><color rgb="FF9CA3AF"/></bottom><diagonal/></border>
  <border><left/><right/><top style="thin"><color rgb="FF374151"/></top><bottom style="double"><color rgb="FF374151"/></bottom><diagonal/></border>
</borders>
<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>
<cellXfs count="${Object.keys(LOOKS).length}">
${Object.values(LOOKS).map(formatOf).join('\n')}
</cellXfs>`
