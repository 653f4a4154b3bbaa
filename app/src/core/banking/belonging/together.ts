/** Finds several things of one party that the bank shows as one sum, such as two invoices that were paid together. */
import { groupedBy } from '../../grouping'
import { type Books, rows } from '../../ledger/books'
import { sumOf } from '../../ledger/money'
import { isMatched } from '../bank-rows'
import { partOf } from '../matching/adding-up'
import { type Counterpart, isLeft, signsOf } from '../matching/counterparts'
import { CASHED_DAYS, isNumbered, MAY_BE, oddsOf } from '../matching/judge'
import { daysAround, type Movement } from '../matching/movements'
import { UNREAD } from '../matching/texts'
import { asOne } from './naming'

/** The sums of a row: for each party, the things of theirs that come to just its amount. */
export type Sums = (row: Movement, ofAll: boolean) => Counterpart[]

/**
 * Makes the function that finds them. `keyOf` tells what may belong together. Everybody's things are only gone through
 * for a single row, with `ofAll`.
 */
export function sumsAmong(things: Counterpart[], keyOf: (thing: Counterpart) => string): Sums {
  const groups = [...groupedBy(things, keyOf).values()].filter(({ length }) => length > 1)
  const ofParty = groupedBy(groups, ([{ party }]) => party)
  const ofTotal = groupedBy(groups, (own) => sumOf(own, ({ amount }) => amount))
  const numbered = groups.flatMap((own) =>
    own.flatMap((thing) => signsOf(thing).numbers.map((parts) => ({ part: parts.at(-1), own }))),
  )
  const ofNumber = groupedBy(numbered, ({ part }) => part)
  function groupsFor({ amount, text = UNREAD }: Movement, ofAll: boolean): Counterpart[][] {
    const { parties, said } = text
    if (ofAll && !parties.length) return groups
    const named = parties.flatMap((party) => ofParty.get(party) ?? [])
    const byNumber = [...said].flatMap((part) => ofNumber.get(part)?.map(({ own }) => own) ?? [])
    return [...new Set([...named, ...byNumber, ...(ofTotal.get(amount) ?? [])])]
  }
  return (row, ofAll) =>
    groupsFor(row, ofAll).flatMap((own) => {
      const able = own.filter(
        (thing) => thing.amount > 0 === row.amount > 0 && isLeft(thing) && oddsOf(thing, row) >= MAY_BE,
      )
      const sumIn = (among: Counterpart[]) => partOf(among, Math.abs(row.amount), ({ amount }) => Math.abs(amount))
      const sum = sumIn(able.filter((thing) => isNumbered(thing, row))) ?? sumIn(able)
      return sum ? [asOne(sum)] : []
    })
}

/**
 * The payments around some rows that were recorded one by one, and of which no row has told. What is among `whole` has the
 * same purse there, so its money is matched only once.
 */
export function paidApart(db: Books, movements: Movement[], whole: Counterpart[]): Counterpart[] {
  const ways = [
    ...(movements.some(({ amount }) => amount < 0) ? [PAID_BILLS] : []),
    ...(movements.some(({ amount }) => amount > 0) ? [PAID_INVOICES] : []),
  ]
  if (!ways.length) return []
  const purses = new Map(whole.map(({ entryId, purse }) => [entryId, purse]))
  return rows<Pick<Counterpart, 'day' | 'since' | 'amount' | 'party' | 'number' | 'paidNumber'> & Place>(
    db,
    `${ways.join(' UNION ALL ')} ORDER BY day, id`,
    daysAround(movements, CASHED_DAYS),
  ).map(({ accountId, ...payment }) => ({
    ...payment,
    kind: 'entry',
    name: '',
    entryId: payment.id,
    isSomebody: true,
    purse: purses.get(payment.id) ?? { left: Math.abs(payment.amount) },
    fits: (movement) => movement.accountId === accountId,
  }))
}

interface Place {
  id: number
  accountId: number
}

/** No entry of these days has a lower id than the first, so that earlier payments are not read. */
const OF_THESE_DAYS = `p.entry_id >= (SELECT MIN(id) FROM journal_entries WHERE entry_date BETWEEN @first AND @last)
  AND paid_date BETWEEN @first AND @last AND p.voided = 0 AND NOT ${isMatched('p.entry_id')}`

const PAID_BILLS = `SELECT p.entry_id AS id, pay_account_id AS accountId, paid_date AS day, bill_date AS since,
    -amount_cents AS amount, v.name AS party, p.reference AS number, b.reference AS paidNumber
  FROM bill_payments p CROSS JOIN bills b ON b.id = p.bill_id CROSS JOIN vendors v ON v.id = b.vendor_id
  WHERE ${OF_THESE_DAYS}`

const PAID_INVOICES = `SELECT p.entry_id AS id, deposit_account_id AS accountId, paid_date AS day, issue_date AS since,
    amount_cents AS amount, c.name AS party, p.reference AS number, i.number AS paidNumber
  FROM payments p CROSS JOIN invoices i ON i.id = p.invoice_id CROSS JOIN customers c ON c.id = i.customer_id
  WHERE ${OF_THESE_DAYS}`
