/** The things that a company sells, as it comes over with them: each earns into a revenue account. */
import type { QbItem } from './list-export'
import type { AccountPlan } from './planned-accounts'
import type { RowProblem } from './problems'

export interface PlannedItem {
  code: string
  name: string
  description: string
  unitPrice: number
  revenueAccountCode: string
}

const CODE_MAX = 32

export function planItems(plan: AccountPlan, items: QbItem[]): { items: PlannedItem[]; problems: RowProblem[] } {
  const problems: RowProblem[] = []
  const taken = new Set<string>()
  const planned = items.flatMap(({ accountName, line, ...item }) => {
    const account = plan.named(accountName)
    if (account?.type === 'revenue') {
      return { ...item, code: shortCode(item.code, taken), revenueAccountCode: account.code }
    }
    const what = `item "${item.name}" points at ${accountName || 'no account'}, which is not a revenue account here, so the item was left out`
    problems.push({ line, what })
    return []
  })
  return { items: planned, problems }
}

/** Cuts a code to its length. Of those that then are alike, the second ends in "-2", and so on. */
function shortCode(code: string, taken: Set<string>): string {
  let short = code.slice(0, CODE_MAX).trim()
  for (let count = 2; taken.has(short); count++) {
    const ending = `-${count}`
    short = code.slice(0, CODE_MAX - ending.length).trim() + ending
  }
  taken.add(short)
  return short
}
