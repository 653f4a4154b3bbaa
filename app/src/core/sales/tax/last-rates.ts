/** Which sales tax the customers were charged last time, so that nobody forgets it on the next document. */
import { type Books, rows } from '../../ledger/books'

interface LastTaxRate {
  customer_id: number
  customer_name: string
  tax_rate_bp: number
}

/** The rate of each customer's last invoice, the newest first: 0 for those without tax. */
export const lastTaxRates = (db: Books): LastTaxRate[] =>
  rows(
    db,
    `SELECT c.id AS customer_id, c.name AS customer_name, tax_rate_bp
     FROM customers c JOIN invoices i ON i.id = (
       SELECT id FROM invoices WHERE customer_id = c.id AND status = 'issued' ORDER BY issue_date DESC, id DESC LIMIT 1)
     ORDER BY issue_date DESC, i.id DESC`,
  )
