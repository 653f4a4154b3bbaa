/**
 * Compares the new books with the trial balance that they were imported from. It reads the books themselves, not the
 * plan.
 */
import type { Books } from '../ledger/books'
import { formatMoney } from '../ledger/money'
import { trialBalance } from '../ledger/reporting/reports'
import type { CutoverPlan } from './cutover-plan'
import { CONTROL_CODES } from './planned-accounts'

/** Throws if there is any difference other than the one that the plan has put on the suspense account. */
export function checkTieOut(db: Books, plan: CutoverPlan): void {
  const differences = differencesOf(db, plan)
  if (differences.length === 0) return
  throw new Error(
    `The import was rolled back: the books it produced do not match the trial balance it was given.${differences.map((difference) => `\n- ${difference}`).join('')}`,
  )
}

function differencesOf(db: Books, { cutover, trialBalance: expected, holding }: CutoverPlan): string[] {
  const books = new Map(trialBalance(db, { to: cutover }).rows.map((row) => [row.code, row]))
  const balanceOf = (code: string) => {
    const { debit, credit } = books.get(code) ?? { debit: 0, credit: 0 }
    books.delete(code)
    return debit - credit
  }
  const differences: string[] = []
  const suspense = holding.suspense === null ? 0 : balanceOf(holding.suspense)
  let allowed = 0
  for (const { code, name, debit, credit } of expected) {
    const [due, found] = [debit - credit, balanceOf(code)]
    if (holding.suspense !== null && Object.values(CONTROL_CODES).includes(code)) allowed += due - found
    else if (due !== found) {
      differences.push(
        `${code} ${name}: QuickBooks says ${formatMoney(due)}, these books now say ${formatMoney(found)}`,
      )
    }
  }
  for (const { code, name, debit, credit } of books.values()) {
    differences.push(`${code} ${name}: ${formatMoney(debit - credit)} here, nothing in the QuickBooks trial balance`)
  }
  if (suspense !== allowed) {
    differences.push(
      `the suspense account holds ${formatMoney(suspense)} but the accounts it was raised to cover are out by ${formatMoney(allowed)}; those two have to be the same figure`,
    )
  }
  return differences
}
