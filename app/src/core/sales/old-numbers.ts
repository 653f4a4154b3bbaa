/**
 * The numbers that invoices had in the program a company came over from. Invoices are numbered anew here, so the old
 * number stands in the memo. Customers know only that one.
 */

const WORDS = 'QuickBooks invoice '

/** The memo of such an invoice. */
export const memoOfOld = (number: string): string => (number ? `${WORDS}${number}` : 'Brought in from QuickBooks')

/** The number of an invoice as its customer may know it, such as "1003 (now 1001)"; null where it has only one. */
export const AS_KNOWN = `IIF(memo LIKE '${WORDS}%', substr(memo, ${WORDS.length + 1}) || ' (now ' || number || ')', NULL)`
