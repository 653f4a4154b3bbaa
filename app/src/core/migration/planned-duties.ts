/** The accounts of an imported company that do something for the program, as far as the plan needs them already. */
import type { Duties } from '../ledger/own-accounts'
import { type Purpose, usualAccount } from '../ledger/seed-coa'
import { dutiesIn } from './duties'
import { normalName } from './exported/exports'
import type { AccountPlan, PlannedAccount } from './planned-accounts'

export class DutyPlan {
  readonly #needed: Partial<Duties> = {}

  /** `chosen` holds the accounts that a person has chosen, in place of those found by name. */
  constructor(
    readonly plan: AccountPlan,
    readonly chosen: Partial<Duties>,
  ) {}

  /** The account for a purpose, which is added if the chart has none. */
  accountFor(purpose: Purpose): PlannedAccount {
    const { accounts } = this.plan
    const { [purpose]: code = dutiesIn(accounts)[purpose] } = this.chosen
    const usual = usualAccount(purpose)
    const account =
      accounts.find((planned) => planned.code === code) ??
      accounts.find(({ name, type }) => type === usual.type && normalName(name) === normalName(usual.name)) ??
      this.plan.add({ ...usual, code: this.plan.takeCode([usual.code], Number(usual.code)) })
    this.#needed[purpose] = account.code
    return account
  }

  /** The account number for every purpose. */
  all(): Duties {
    return { ...dutiesIn(this.plan.accounts), ...this.chosen, ...this.#needed }
  }
}
