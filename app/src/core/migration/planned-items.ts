/** Plans the items of an imported company. An item without a revenue account is left out. */
import type { QbItem } from './exported/list-export'
import type { AccountPlan } from './planned-accounts'
import type { LineProblem } from './problems'

export interface PlannedItem {
  code: string
  name: string
  description: string
  unitPrice: number
  revenueAccountCode: string
}

const CODE_MAX = 32
/** Codes with the same first characters are counted together. What follows may give way to the number. */
const BEGINNING = 24

export function planItems(plan: AccountPlan, items: QbItem[]): { items: PlannedItem[]; problems: LineProblem[] } {
  const problems: LineProblem[] = []
  const shortCode = codeShortener()
  const planned = items.flatMap(({ accountName, line, ...item }) => {
    const account = plan.named(accountName, 'revenue')
    if (account?.type === 'revenue') {
      return { ...item, code: shortCode(item.code), revenueAccountCode: account.code }
    }
    const what = `item "${item.name}" points at ${accountName || 'no account'}, which is not a revenue account here, so the item was left out`
    problems.push({ line, what })
    return []
  })
  return { items: planned, problems }
}

/**
 * Makes the function that shortens codes to the longest allowed. If two become the same, the second ends in "-2", and
 * so on.
 */
function codeShortener(): (code: string) => string {
  const taken = new Set<string>()
  // Counting from 2 each time would take hours for a file that repeats one code.
  const counts = new Map<string, number>()
  return (code) => {
    let short = code.slice(0, CODE_MAX).trim()
    const beginning = short.slice(0, BEGINNING)
    while (taken.has(short)) {
      const count = (counts.get(beginning) ?? 1) + 1
      counts.set(beginning, count)
      const ending = `-${count}`
      short = code.slice(0, CODE_MAX - ending.length).trim() + ending
    }
    taken.add(short)
    return short
  }
}
