/** Decodes the text of a statement: a bank may still write in the old code page of its country, and say so nowhere. */
import { fromWindows1252, textIn } from '../text-file'

/** Words that head the columns in the languages of each code page. */
const CODE_PAGES: [encoding: string, words: RegExp][] = [
  ['shift_jis', /金額|残高|日付|年月日|取引日/],
  ['gb18030', /金额|余额|交易|日期/],
  ['big5', /金額|餘額|交易|日期/],
  ['euc-kr', /금액|잔액|거래|입금|출금/],
  ['windows-1255', /תאריך|יתרה|זכות/],
  ['windows-1256', /تاريخ|الرصيد|المبلغ/],
  ['windows-1251', /сумма|остаток|дата/i],
  ['windows-1253', /ποσό|υπόλοιπο|ημερομηνία/i],
  ['windows-1254', /tutar|bakiye|tarih/i],
  ['windows-1257', /suma.*valiuta|likutis|atlikums|summa.*val/is],
  [
    'windows-1250',
    /kwota|rachun|částka|zůstatek|poznámka|zaúčtov|zostatok|összeg|egyenleg|könyvel|iznos|znesek|tranzac/i,
  ],
]

/** The headings are within the first bytes of a file. */
const HEAD_BYTES = 8000

export const statementText = (bytes: Buffer): string => textIn(bytes, fromCodePage)

function fromCodePage(bytes: Buffer): string {
  const head = bytes.subarray(0, HEAD_BYTES)
  const [encoding] = CODE_PAGES.find(([page, words]) => words.test(new TextDecoder(page).decode(head))) ?? []
  return encoding ? new TextDecoder(encoding).decode(bytes) : fromWindows1252(bytes)
}
