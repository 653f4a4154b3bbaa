/** Where entries come from, in words, and what to do in place of correcting the entry of a document. */
import { confirmBox } from '../frame'

interface Source {
  words: string
  /** The way to put right what the entry says. Only the entry of a document has one. */
  instead?: string
}

const MOVE_THE_MONEY = 'If the money went through another account, move it there by an entry of its own.'
const MOVE_THE_COST = 'If the cost belongs to another account, move it there by an entry of its own.'

const SOURCES: Record<string, Source> = {
  invoice: {
    words: 'invoice',
    instead: 'Void the invoice and write it again, or credit the customer for a part of it.',
  },
  cogs: { words: 'cost of sales', instead: 'Void the invoice that sold the goods, or count what is on the shelf.' },
  payment: { words: 'payment', instead: MOVE_THE_MONEY },
  credit_memo: { words: 'credit note', instead: 'Void the credit note and write it again.' },
  writeoff: { words: 'write-off', instead: 'Void the write-off and write it again.' },
  credit_refund: { words: 'refund', instead: MOVE_THE_MONEY },
  deposit: { words: 'deposit', instead: 'Void the deposit, and bank its payments again.' },
  bill: { words: 'bill', instead: 'Void the bill and enter it again.' },
  bill_payment: { words: 'bill payment', instead: MOVE_THE_MONEY },
  vendor_credit: { words: 'vendor credit', instead: 'Void the credit and enter it again.' },
  vendor_credit_refund: { words: 'refund from a vendor', instead: MOVE_THE_MONEY },
  stock: { words: 'stock count', instead: 'Count the item again.' },
  build: { words: 'assembly', instead: 'Take apart what was built, and build it again.' },
  depreciation: { words: 'depreciation', instead: MOVE_THE_COST },
  disposal: { words: 'disposal', instead: MOVE_THE_MONEY },
  payroll: {
    words: 'pay run',
    instead: 'If somebody was paid wrongly, take the pay run back instead, and pay them anew.',
  },
  'payroll-import': { words: 'payroll' },
  iif: { words: 'import' },
  year_end: { words: 'year end' },
}

/** Whether an entry stands for itself, and is taken back where it is seen. That of a document is taken back with it. */
export const standsAlone = ({ source }: { source: string }): boolean =>
  source !== 'reversal' && !SOURCES[source]?.instead

/** What others call their entries stands as it is. */
export const sourceWords = (source: string): string => SOURCES[source]?.words ?? source

/** Whether an entry may be corrected: that of a document only by somebody who knows that the document stays as it was. */
export async function mayCorrect({ source, memo }: { source: string; memo: string }): Promise<boolean> {
  const { words, instead } = SOURCES[source] ?? {}
  if (!instead) return true
  const question = `This entry was made by a document: ${memo}.\n\nCorrected here, the ${words} itself stays as it was, and no longer agrees with the books. ${instead}`
  return confirmBox(question, { yes: 'Correct it all the same', danger: true })
}
