/**
 * The numbers that invoices had in the program a company came over from. Invoices are numbered anew here, so the old
 * number stands in the memo. Customers know only that one.
 */

const WORDS = 'QuickBooks invoice '

/** The memo of documents without an old number, and of bills. */
export const BROUGHT_IN = 'Brought in from QuickBooks'

/** The memo of such an invoice. */
export const memoOfOld = (number: string): string => (number ? `${WORDS}${number}` : BROUGHT_IN)

/** The old number of an invoice `i`, in SQL; null where it has none. */
export const oldNumberOf = (i: string): string =>
  `IIF(${i}.memo LIKE '${WORDS}%', substr(${i}.memo, ${WORDS.length + 1}), NULL)`

/** The number of an invoice `i` as its customer may know it, such as "1003 (now 1001)"; null where it has only one. */
export const asKnown = (i: string): string => `(${oldNumberOf(i)} || ' (now ' || ${i}.number || ')')`
