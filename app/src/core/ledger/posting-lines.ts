/** Sums a document's amounts into the few lines that its entry posts. */

export interface AccountAmount {
  accountId: number
  classId: number | null
  amountCents: number
}

/** One amount for each account and class, in the order in which they first appear. */
export function sumByAccount(amounts: AccountAmount[]): AccountAmount[] {
  const sums = new Map<string, AccountAmount>()
  for (const amount of amounts) {
    const key = `${amount.accountId}/${amount.classId}`
    const sum = sums.get(key)
    if (sum) sum.amountCents += amount.amountCents
    else sums.set(key, { ...amount })
  }
  return [...sums.values()]
}
