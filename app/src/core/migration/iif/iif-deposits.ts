/** Turns a deposit from an IIF file into a deposit here, if it contains payments that wait to be banked. */
import { slipOf } from '../../banking/matching/adding-up'
import { DAYS_APART } from '../../banking/matching/days'
import { addDays } from '../../dates'
import { groupedBy } from '../../grouping'
import type { Books } from '../../ledger/books'
import { sumOf } from '../../ledger/money'
import { createDeposit, type OtherMoney } from '../../sales/depositing'
import { existingDeposit } from '../../sales/deposits'
import { type HeldPayment, listUndeposited } from '../../sales/undeposited'
import { comparedName } from './iif-accounts'
import type { EntryPosting, SlipLine } from './iif-postings'

/** Makes the deposit and returns the id of its entry; null if it contains no such payment. */
export function bankSlip(db: Books, { date, memo, slip }: EntryPosting): number | null {
  if (!slip) return null
  const { account, rows: held } = listUndeposited(db)
  // Some programs date the payment a day after the deposit.
  const until = addDays(date, DAYS_APART)
  const waiting = held.filter(({ paid_date }) => paid_date <= until)
  const taken: HeldPayment[] = []
  const others = slip.lines.filter((line) => {
    const left = waiting.filter((payment) => !taken.includes(payment))
    const found = line.code === account.code ? paymentsOf(line, left) : []
    taken.push(...found)
    return found.length === 0
  })
  if (taken.length === 0) return null
  // Money cannot be banked before it has arrived.
  const [latest = date] = [date, ...taken.map(({ paid_date }) => paid_date)].sort().reverse()
  const id = createDeposit(
    db,
    {
      date: latest,
      memo,
      bankCode: slip.bankCode,
      reference: slip.reference,
      paymentIds: taken.map(({ id }) => id),
      others: others.map(asOther),
    },
    slip.kept.map(asOther),
  )
  return existingDeposit(db, id).entry_id
}

const asOther = ({ code, amount, memo }: SlipLine): OtherMoney => ({
  accountCode: code,
  amount,
  description: memo || null,
})

/**
 * The payments behind a line of the deposit: the oldest one of this amount, or several of one customer that were paid
 * together and add up to it, or else those of several customers that do.
 */
function paymentsOf({ amount, name }: SlipLine, waiting: HeldPayment[]): HeldPayment[] {
  const able = waiting.filter(({ customer_name }) => !name || comparedName(customer_name) === comparedName(name))
  const together = groupedBy(able, ({ customer_name, paid_date, reference }) =>
    JSON.stringify([customer_name, paid_date, reference]),
  )
  const found = [...able.map((payment) => [payment]), ...together.values()]
  const centsOf = ({ amount_cents }: HeldPayment) => amount_cents
  return (
    found.find((payments) => sumOf(payments, centsOf) === amount) ??
    slipOf(able, amount, centsOf) ??
    slipOf(waiting, amount, centsOf) ??
    []
  )
}
