/** What has to be finished before a period is closed, unless the person forces it. */
import { compareDates } from '../../dates'
import { rows } from '../../ledger/books'
import { listBills, nameOf } from '../../purchasing/bills'
import type { Check } from './check'

export const BLOCKERS = {
  open_reconciliations: {
    find: (db, { through }) =>
      rows(
        db,
        `SELECT r.id, statement_date AS date, a.code || ' ' || a.name AS what
         FROM reconciliations r JOIN accounts a ON a.id = r.account_id
         WHERE r.status = 'open' AND statement_date <= ? ORDER BY statement_date, r.id`,
        through,
      ),
    one: 'A reconciliation is unfinished',
    more: 'reconciliations are unfinished',
    detail: 'Finish these in Reconcile, or delete them, before closing the period they sit in.',
    screen: 'reconcile',
  },
  draft_invoices: {
    find: (db, { through }) =>
      rows(
        db,
        `SELECT i.id, issue_date AS date, number || ' to ' || c.name AS what
         FROM invoices i JOIN customers c ON c.id = i.customer_id
         WHERE status = 'draft' AND issue_date <= ? ORDER BY issue_date, i.id`,
        through,
      ),
    one: 'A draft invoice is dated in this period',
    more: 'draft invoices are dated in this period',
    detail:
      'A draft is not in the books. Once this period is closed it can only be issued under a later date, which puts the revenue in the wrong month. Issue or void them first.',
    screen: 'invoices',
  },
  draft_bills: {
    find: (db, { through }) =>
      listBills(db, { status: 'draft', to: through })
        .map((bill) => ({ id: bill.id, date: bill.bill_date, what: nameOf(bill), cents: bill.totals.total }))
        .sort((one, other) => compareDates(one.date, other.date)),
    one: 'A bill is still a draft in this period',
    more: 'bills are still drafts in this period',
    detail:
      'A draft bill is not in the books, so the expense is missing from this month and the money is not shown as owed. Enter or void them first.',
    screen: 'bills',
  },
} satisfies Record<string, Check>
