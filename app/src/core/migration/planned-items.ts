/** Plans the items of an imported company. An item without a revenue account is left out. */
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

/** Shortens a code to the longest allowed. If two become the same, the second ends in "-2", and so on. */
function shortCode(code: string, taken: Set<string>): string {
  let short = code.slice(0, CODE_MAX).trim()
  for (let count = 2; taken.has(short); count++) {
    const ending = `-${count}`
    short = code.slice(0, CODE_MAX - ending.length).trim() + ending
  }
  taken.add(short)
  return short
}
