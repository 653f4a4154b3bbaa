/**
 * Recognises the invoices and bills of an IIF file that came over with the company. The old program still has them in
 * the file of its last days, perhaps with what has been paid since.
 */
import { type Books, rows } from '../../ledger/books'
import { BROUGHT_IN, oldNumberOf } from '../../sales/old-numbers'
import { comparedName } from './iif-accounts'
import type { IifTransaction } from './iif-transactions'

type Known = Pick<IifTransaction, 'type' | 'docNum' | 'name' | 'date'>

/** Makes the function that tells whether a transaction is such a document. */
export function cameOver(db: Books): (transaction: IifTransaction) => boolean {
  const documents = rows<Known>(
    db,
    `SELECT 'INVOICE' AS type, ${oldNumberOf('invoices')} AS docNum, name, issue_date AS date
     FROM invoices JOIN customers c ON c.id = customer_id WHERE docNum IS NOT NULL
     UNION ALL
     SELECT 'BILL', reference, name, bill_date
     FROM bills JOIN vendors v ON v.id = vendor_id WHERE memo = ? AND reference <> ''`,
    BROUGHT_IN,
  )
  const known = new Set(documents.map(textOn))
  return ({ type, docNum, date, name, splits: [owed] }) =>
    docNum !== '' && known.has(textOn({ type, docNum, date, name: name || (owed?.name ?? '') }))
}

const textOn = ({ type, docNum, name, date }: Known): string => JSON.stringify([type, docNum, comparedName(name), date])
