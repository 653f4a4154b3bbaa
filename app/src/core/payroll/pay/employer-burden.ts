/** Works out the payroll taxes and insurance that the employer owes on top of a worker's wages. */
import { shareHalfAway, sumOf } from '../../ledger/money'
import type { PayrollSettings } from '../settings'
import type { WorkerKind } from '../workers'

/** Cents. */
export interface PayrollBurden {
  ss: number
  medicare: number
  /** Federal unemployment. */
  futa: number
  /** State unemployment. */
  suta: number
  /** Workers' compensation. */
  comp: number
  other: number
  total: number
}

/**
 * The employer's taxes on one payment. A contractor costs none, and a tax with a wage base ends once the year's pay has
 * reached it.
 */
export function employerBurden(
  gross: number,
  ytdGross: number,
  kind: WorkerKind,
  settings: PayrollSettings,
): PayrollBurden {
  const owed = (rateBp: number, baseCents = 0): number => {
    if (kind === 'contractor') return 0
    const taxable = baseCents > 0 ? Math.max(0, Math.min(gross, baseCents - ytdGross)) : gross
    return shareHalfAway(taxable, rateBp, 10_000)
  }
  const burden = {
    ss: owed(settings.ssBp, settings.ssBaseCents),
    medicare: owed(settings.medicareBp),
    futa: owed(settings.futaBp, settings.futaBaseCents),
    suta: owed(settings.sutaBp, settings.sutaBaseCents),
    comp: owed(settings.compBp),
    other: owed(settings.otherBp),
  }
  return { ...burden, total: sumOf(Object.values(burden), (part) => part) }
}
