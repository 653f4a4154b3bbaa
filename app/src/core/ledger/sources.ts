/**
 * Where entries come from, in words, and what to do when the entry of a document is wrong: changed by itself, it no
 * longer agrees with its document.
 */

interface Wording {
  words: string
  /** How the document itself is put right, whatever has become of its entry. Only the entries of documents have this. */
  anew?: string
  /** Whether the document is void once its entry is reversed. */
  isVoidWithIt?: true
  /** Whether the document follows when its entry is corrected. What cannot follow is said for the correction at hand. */
  followsIt?: true
}

/**
 * The sources of the program's own entries. Some reports depend on them, so callers cannot use these words for entries
 * of theirs.
 */
const OWN = {
  reversal: { words: 'reversal' },
  invoice: { words: 'invoice', anew: 'void the invoice and write it again' },
  cogs: { words: 'cost of sales', anew: 'void the invoice that sold the goods, and write it again' },
  payment: {
    words: 'payment',
    anew: 'take the payment back on its invoice, and record it anew',
    followsIt: true,
  },
  credit_memo: { words: 'credit note', anew: 'void the credit note and write it again' },
  writeoff: { words: 'write-off', anew: 'void the write-off and write it again' },
  credit_refund: {
    words: 'refund',
    anew: 'take the refund back on its credit note, and record it anew',
    followsIt: true,
  },
  deposit: { words: 'deposit', anew: 'void the deposit, and bank its payments again', followsIt: true },
  bill: { words: 'bill', anew: 'void the bill and enter it again' },
  bill_payment: {
    words: 'bill payment',
    anew: 'take the payment back on its bill, and record it anew',
    followsIt: true,
  },
  vendor_credit: { words: 'vendor credit', anew: 'void the credit and enter it again' },
  vendor_credit_refund: {
    words: 'refund from a vendor',
    anew: 'take the refund back on its credit note, and record it anew',
    followsIt: true,
  },
  stock: { words: 'stock count', anew: 'take the count back, and count the item again' },
  build: { words: 'assembly', anew: 'take apart what was built, and build it again' },
  // The register of fixed assets goes by what these two post.
  depreciation: { words: 'depreciation' },
  disposal: { words: 'disposal' },
  payroll: {
    words: 'pay run',
    anew: 'take the pay run back, and pay everybody anew',
    isVoidWithIt: true,
  },
  'payroll-import': { words: 'payroll' },
  import: { words: 'import' },
  iif: { words: 'import' },
  recurring: { words: 'recurring' },
  accountant: { words: 'accountant' },
  year_end: { words: 'year end' },
} satisfies Record<string, Wording>

export type Source = keyof typeof OWN
export const SOURCES = Object.keys(OWN) as Source[]

/** Entries may also have a label that a caller has chosen. */
const WORDINGS: Record<string, Wording | undefined> = OWN

/**
 * Whether an entry belongs to no document and can be reversed by itself. The entry of a document is reversed with the
 * document.
 */
export const standsAlone = ({ source }: { source: string }): boolean => source !== 'reversal' && !WORDINGS[source]?.anew

/** The source of an entry in words. A label that a caller has chosen is shown as it is. */
export const sourceWords = (source: string): string => WORDINGS[source]?.words ?? source

/** Follows what is advised about documents in an accountant's copy. */
export const ASK_THE_OWNER = "This is an accountant's copy: for anything outside the journal, ask the owner."

/** What to do about an entry that takes off what customers owe, but off no invoice. */
export const SETTLE_ON_INVOICE =
  'If it settles an invoice, record the payment there, or write a credit note or a write-off. Then reverse the entry in the Journal, so that it counts once.'

/**
 * Says that a document stays as it was when its entry is changed by itself, and how to put that right. Empty where there
 * is nothing to say.
 */
export function disagreement({ source }: { source: string }, isReversed = false): string {
  const { words, anew, isVoidWithIt, followsIt } = WORDINGS[source] ?? {}
  if (!anew || (isReversed ? isVoidWithIt : followsIt)) return ''
  return `The ${words} itself stays as it was. If it then says another amount than the books, ${anew}.`
}
