/** The chart of accounts that a company comes over with: each account gets a number that this program can work with. */
import type { NewAccount } from '../ledger/accounts'
import { USUAL } from '../ledger/seed-coa'
import type { Role } from './account-types'
import type { QbAccount } from './accounts-report'
import { normalName } from './exports'
import type { TrialBalanceLine } from './trial-balance-report'

export interface PlannedAccount extends NewAccount {
  cashLike: boolean
  /** Says that it holds what customers owe, what is owed to vendors, or what only the import needs. */
  role: Role | 'holding' | 'suspense' | null
  /** Its type in QuickBooks; empty where that was guessed, or where the import adds the account. */
  qbType: string
  /** The line that it came from; 0 where the import adds it. */
  from: number
}

/** An account to plan, as far as it is not like most. */
type Added = NewAccount & Partial<PlannedAccount>

/** The numbers that invoices and bills post to. No other account may have them. */
export const CONTROL_CODES = { ar: USUAL.receivables, ap: USUAL.payables }

/** How far above the first number of its kind an account may be put. */
const BAND_LIMIT = 999

export class AccountPlan {
  readonly accounts: PlannedAccount[] = []
  readonly #byName = new Map<string, PlannedAccount>()
  readonly #byNumber = new Map<string, PlannedAccount>()
  readonly #taken = new Set<string>(Object.values(CONTROL_CODES))

  /** Takes the numbers that accounts have in QuickBooks: one without a number gets none of them. */
  constructor(readonly wanted: Set<string>) {}

  /** Plans an account, unless it is planned already. */
  place(account: QbAccount): PlannedAccount {
    const { name, type, cashLike, role, qbType, line: from } = account
    const number = digitsOf(account.code)
    const planned =
      this.#byName.get(normalName(name)) ??
      (role && this.withRole(role)) ??
      this.add({ code: this.#codeFor(account), name, type, cashLike, role, qbType, from })
    this.#byName.set(normalName(name), planned)
    if (number && !this.#byNumber.has(number)) this.#byNumber.set(number, planned)
    return planned
  }

  add({ cashLike = false, role = null, qbType = '', from = 0, ...account }: Added): PlannedAccount {
    const planned = { ...account, cashLike, role, qbType, from }
    this.accounts.push(planned)
    return planned
  }

  withRole(role: Role): PlannedAccount | undefined {
    return this.accounts.find((account) => account.role === role)
  }

  named(name: string): PlannedAccount | undefined {
    return this.#byName.get(normalName(name))
  }

  /** The account that a line of the trial balance is about. */
  of({ code, name, label }: TrialBalanceLine): PlannedAccount | undefined {
    const numbered = this.#byNumber.get(digitsOf(code))
    // An account without a number of its own is printed with that of the one above it.
    const isBelow = numbered && name.startsWith(`${numbered.name}:`)
    return (isBelow ? undefined : numbered) ?? this.named(name) ?? this.named(label)
  }

  /** Takes the first number that is free: one of the preferred, or else the next of the account's kind. */
  takeCode(preferred: string[], band: number): string {
    const next = Array.from({ length: BAND_LIMIT + 1 }, (_, above) => String(band + above))
    const unwanted = next.filter((code) => !this.wanted.has(code))
    const code = [...preferred, ...unwanted].find((code) => code && !this.#taken.has(code))
    if (!code) throw new Error(`There is no free account number left near ${band}.`)
    this.#taken.add(code)
    return code
  }

  #codeFor({ code, band, role }: QbAccount): string {
    return role ? CONTROL_CODES[role] : this.takeCode([digitsOf(code)], band)
  }
}

export const digitsOf = (code: string): string => code.replace(/\D/g, '')
