/** The accounts that a pay run posts to beside those of the wages: what the settings name, or else the usual ones. */
import { type AccountRow, type AccountType, findAccount, pickAccount } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { USUAL } from '../ledger/seed-coa'
import { type PayrollSettings, payrollSettings } from './settings'

interface Purpose {
  what: string
  usual: string[]
  type?: AccountType
}

type PurposeKey = 'payFromCode' | 'taxesCode' | 'liabilityCode'

/** Each by the setting that names it. */
const PURPOSES: Record<PurposeKey, Purpose> = {
  payFromCode: { what: 'the account the money leaves', usual: [USUAL.bank] },
  taxesCode: { what: 'employer payroll taxes', usual: ['6820', '6800'], type: 'expense' },
  liabilityCode: { what: 'payroll liabilities', usual: ['2300'], type: 'liability' },
}

export function postingAccount(db: Books, key: PurposeKey, settings: PayrollSettings): AccountRow {
  const { what, usual, type } = PURPOSES[key]
  return pickAccount(db, [settings[key], ...usual], what, type)
}

/** The code of each as a run would find it now, and null for one that these books do not have. */
export function postingAccounts(db: Books): Record<PurposeKey, string | null> {
  const settings = payrollSettings(db)
  const codeFor = (key: PurposeKey) => {
    const { usual, type } = PURPOSES[key]
    return findAccount(db, [settings[key], ...usual], type)?.code ?? null
  }
  return {
    payFromCode: codeFor('payFromCode'),
    taxesCode: codeFor('taxesCode'),
    liabilityCode: codeFor('liabilityCode'),
  }
}
