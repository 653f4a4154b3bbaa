/**
 * Reads OFX and QFX files, in which every field of a statement has a tag. Only the newer form has closing tags for
 * single values, so in both a value ends at the next tag or line.
 */
import { isDay } from '../dates'
import { parseAmount } from '../table-files/amounts'
import { bankText, refuseIfLong } from './limits'
import type { ReadRows, StatementRow } from './rows'

export interface OfxStatement extends ReadRows {
  kind: 'bank' | 'card'
  accountId: string
  /** Such as "CHECKING". */
  accountType: string
  /** The period of the statement, where the file gives it. */
  start: string | null
  end: string | null
  /** The balance that the bank reports, and its date. */
  balance: number | null
  balanceDate: string | null
}

export const looksLikeOfx = (text: string): boolean => /OFXHEADER|<OFX[> ]/i.test(text.slice(0, 4000))

/** Text that stands as it is. It is sought only up to the next such beginning: many without an end take no time. */
const CDATA = /<!\[CDATA\[((?:(?!<!\[CDATA\[).)*?)\]\]>/gs

/** Every statement in the file, those of bank accounts first. */
export function parseOfx(text: string): OfxStatement[] {
  if (!looksLikeOfx(text)) throw new Error('That does not look like an OFX or QFX file')
  const tagged = text.replace(CDATA, (_, plain: string) => encoded(plain))
  const statements = [
    ...aggregates(tagged, 'STMTRS').map((block) => readStatement(block, 'bank')),
    ...aggregates(tagged, 'CCSTMTRS').map((block) => readStatement(block, 'card')),
  ]
  if (statements.length) return statements
  if (!aggregates(tagged, 'BANKTRANLIST').length) throw new Error('That OFX file has no statement in it')
  return [readStatement(tagged, 'bank')]
}

function readStatement(block: string, kind: OfxStatement['kind']): OfxStatement {
  const [account] = [...aggregates(block, 'BANKACCTFROM'), ...aggregates(block, 'CCACCTFROM')]
  const [list = ''] = aggregates(block, 'BANKTRANLIST')
  const [balance = ''] = aggregates(block, 'LEDGERBAL')
  const statement: OfxStatement = {
    kind,
    accountId: leaf(account ?? '', 'ACCTID'),
    accountType: account === undefined && kind === 'card' ? 'CREDITCARD' : leaf(account ?? '', 'ACCTTYPE'),
    start: ofxDate(leaf(list, 'DTSTART')),
    end: ofxDate(leaf(list, 'DTEND')),
    balance: ofxAmount(leaf(balance, 'BALAMT')),
    balanceDate: ofxDate(leaf(balance, 'DTASOF')),
    rows: [],
    errors: [],
  }
  const transactions = aggregates(list, 'STMTTRN')
  refuseIfLong(transactions)
  for (const [index, transaction] of transactions.entries()) {
    const row = readTransaction(transaction)
    const line = index + 1
    if (typeof row === 'string') statement.errors.push({ line, problem: row, raw: transaction.slice(0, 120) })
    else statement.rows.push({ line, ...row })
  }
  return statement
}

/** The transaction as a row, or in words why it cannot be one. */
function readTransaction(block: string): StatementRow | string {
  const date = ofxDate(leaf(block, 'DTPOSTED'))
  const amount = ofxAmount(leaf(block, 'TRNAMT'))
  if (date === null) return 'no usable date on the transaction'
  if (amount === null) return 'could not read the amount'
  if (amount === 0) return 'the amount is zero'
  return {
    date,
    description: bankText(describe(decoded(leaf(block, 'NAME')), decoded(leaf(block, 'MEMO')))),
    reference: bankText(decoded(leaf(block, 'CHECKNUM'))),
    amount,
    // Exactly as in the file: by this, the transaction is recognised when it comes again.
    fitid: leaf(block, 'FITID'),
  }
}

/** Joins a name and a memo. If one contains the other, as it often does, that one is enough. */
function describe(name: string, memo: string): string {
  if (memo.toUpperCase().includes(name.toUpperCase())) return memo
  if (name.toUpperCase().includes(memo.toUpperCase())) return name
  return `${name}, ${memo}`
}

/**
 * What stands between each opening tag of a name and its closing tag. Where that is missing, it ends with the next
 * opening one, or with the text.
 */
function aggregates(text: string, name: string): string[] {
  const found: string[] = []
  const tag = new RegExp(`<(/?)${name}>`, 'gi')
  let start: number | null = null
  for (const { 0: whole, 1: isEnd, index } of text.matchAll(tag)) {
    if (start !== null) found.push(text.slice(start, index))
    start = isEnd ? null : index + whole.length
  }
  if (start !== null) found.push(text.slice(start))
  return found
}

const leaf = (block: string, name: string): string =>
  (new RegExp(`<${name}>([^<\\r\\n]*)`, 'i').exec(block)?.[1] ?? '').trim()

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', nbsp: ' ', quot: '"', apos: "'" }

const decoded = (text: string): string =>
  text.replace(/&(amp|lt|gt|nbsp|quot|apos);/g, (_, name: string) => ENTITIES[name] ?? '').trim()

/** Encodes CDATA text, which may contain tags and line ends, as a plain value. */
const encoded = (text: string): string =>
  text.replace(/\s+/g, ' ').replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** The day that the bank wrote, whatever its time and its zone. */
export function ofxDate(text: string): string | null {
  const [, year, month, day] = /^(\d{4})(\d\d)(\d\d)/.exec(text.trim()) ?? []
  const date = `${year}-${month}-${day}`
  return isDay(date) ? date : null
}

/**
 * Whole cents, or null. Digits beyond a cent are rounded: a bank's program has written them, so they are no typing
 * mistake.
 */
export const ofxAmount = (text: string): number | null => parseAmount(text, { rounds: true })
