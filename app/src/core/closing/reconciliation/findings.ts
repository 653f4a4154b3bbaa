/** The types for finding the reason why a reconciliation does not balance. */
import type { ReconcilableLine, ReconciliationRow } from './reconciliations'

export interface Finding {
  kind:
    | 'opening_balance'
    | 'closing_sign'
    | 'single_unticked'
    | 'ticked_not_on_statement'
    | 'just_shown'
    | 'pair_unticked'
    | 'rest_unticked'
    | 'left_at_bank'
    | 'dated_later'
    | 'transposed_closing'
    | 'transposition'
    | 'wrong_side'
    | 'reversed_after_clearing'
    | 'under_way_before'
    | 'miscounted'
  confidence: 'high' | 'medium' | 'low'
  amount: number | null
  message: string
  fix: string
  /** The journal lines that the finding is about. */
  lineIds?: number[]
}

/** What the tests look at. */
export interface Facts {
  reconciliation: ReconciliationRow
  /** The last finished one before it, and its date; null and empty where this is the first. */
  previous: ReconciliationRow | null
  since: string
  /** The lines whose amounts could explain the difference. */
  lines: ReconcilableLine[]
  /** The statement's closing balance minus the balance from the ticked lines. */
  difference: number
}
