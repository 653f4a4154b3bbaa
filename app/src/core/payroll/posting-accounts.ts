/** The accounts that a pay run posts to beside those of the wages: what the settings name, or else the usual ones. */
import type { AccountRow } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { codeFor, codeIfAny, findFor, pickFor, type Sought } from '../ledger/own-accounts'
import { USUAL } from '../ledger/seed-coa'
import { type PayrollSettings, payrollSettings } from './settings'

type PurposeKey = 'payFromCode' | 'taxesCode' | 'liabilityCode'

/** Each by the setting that names it. */
const PURPOSES: Record<PurposeKey, Sought> = {
  payFromCode: { purpose: 'bank', what: 'the account the money leaves' },
  taxesCode: { purpose: 'payrollTaxes', what: 'employer payroll taxes', type: 'expense' },
  liabilityCode: { purpose: 'payrollLiabilities', what: 'payroll liabilities', type: 'liability' },
}

export const postingAccount = (db: Books, key: PurposeKey, settings: PayrollSettings): AccountRow =>
  pickFor(db, soughtBy(db, key, settings))

/**
 * The code of each as a run would find it now, and null for one that these books do not have. A run is looked at before it
 * is posted, so what it would make is made here.
 */
export function postingAccounts(db: Books): Record<PurposeKey, string | null> {
  const settings = payrollSettings(db)
  const codeOf = (key: PurposeKey) => {
    codeFor(db, PURPOSES[key].purpose)
    return findFor(db, soughtBy(db, key, settings))?.code ?? null
  }
  return { payFromCode: codeOf('payFromCode'), taxesCode: codeOf('taxesCode'), liabilityCode: codeOf('liabilityCode') }
}

/** A setting that nobody has changed names no account of its own: it means the one that does this here. */
function soughtBy(db: Books, key: PurposeKey, settings: PayrollSettings): Sought {
  const { purpose } = PURPOSES[key]
  const isUnchanged = settings[key] === USUAL[purpose]
  return { ...PURPOSES[key], named: isUnchanged ? codeIfAny(db, purpose) : settings[key] }
}
