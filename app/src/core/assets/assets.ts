/** The register of fixed assets: things that the business keeps for years, such as a mower, a trailer or a laptop. */
import type { AccountRow } from '../ledger/accounts'
import { type Books, row, rows } from '../ledger/books'
import { LAST_DATE } from '../ledger/ranges'

export const METHODS = ['straight_line', 'declining_balance', 'none'] as const
export type DepreciationMethod = (typeof METHODS)[number]

export interface AssetRow {
  id: number
  name: string
  description: string
  /** The accounts for the cost, the accumulated depreciation and the yearly expense. */
  asset_account_id: number
  accum_account_id: number
  expense_account_id: number
  acquired_date: string
  cost_cents: number
  /** The expected value at the end of its life, less than the cost. */
  salvage_cents: number
  method: DepreciationMethod
  /** The useful life. Only for the straight-line method. */
  life_months: number | null
  /** The yearly rate in basis points. Only for the declining-balance method. */
  rate_bp: number | null
  disposed_date: string | null
  disposal_entry_id: number | null
  note: string
  created_at: string
  class_id: number | null
  /**
   * For an asset that was depreciated before it was recorded here: the last month end that this covered; otherwise
   * null.
   */
  charged_through: string | null
  /** The depreciation up to that day. */
  charged_cents: number | null
  /** For an asset that was recorded by mistake: the day from which it counts no longer; otherwise null. */
  voided_on: string | null
}

export interface AssetListRow extends AssetRow {
  asset_code: AccountRow['code']
  accum_code: AccountRow['code']
  expense_code: AccountRow['code']
}

export interface AssetView extends AssetListRow {
  asset_account: AccountRow['name']
  expense_account: AccountRow['name']
}

export const getAsset = (db: Books, id: number): AssetView | null =>
  row(
    db,
    `SELECT f.*, a.code AS asset_code, a.name AS asset_account, d.code AS accum_code, e.code AS expense_code,
       e.name AS expense_account
     ${FROM} WHERE f.id = ?`,
    id,
  )

export function existingAsset(db: Books, id: number): AssetView {
  const asset = getAsset(db, id)
  if (!asset) throw new Error(`No asset ${id}`)
  return asset
}

/** Refuses an asset that was sold, scrapped, or recorded by mistake. */
export function checkHeld({ name, disposed_date, voided_on }: AssetRow): void {
  if (disposed_date) throw new Error(`${name} was disposed of on ${disposed_date}.`)
  if (voided_on) throw new Error(`${name} was recorded by mistake, and is off the register.`)
}

/**
 * SQL for the depreciation that stands in the books at @asOf, by asset. What came with the opening balances has no
 * entry.
 */
export const CHARGED = `(
  SELECT asset_id, amount_cents FROM depreciation_posts p LEFT JOIN journal_entries e ON e.id = p.entry_id
  WHERE IFNULL(entry_date, period_end) <= @asOf
    AND NOT EXISTS (SELECT 1 FROM journal_entries WHERE reverses_id = p.entry_id AND entry_date <= @asOf))`

interface ListedAssets {
  includeDisposed?: boolean | null
  /** With this day, also those that were still on the register then, although they were recorded by mistake. */
  asOf?: string | null
}

/** The assets by the date on which they were acquired. */
export const listAssets = (db: Books, { includeDisposed, asOf }: ListedAssets = {}): AssetListRow[] =>
  rows(
    db,
    `SELECT f.*, a.code AS asset_code, d.code AS accum_code, e.code AS expense_code
     ${FROM} WHERE (f.disposed_date IS NULL OR ?) AND (f.voided_on IS NULL OR f.voided_on > MAX(f.acquired_date, ?))
     ORDER BY f.acquired_date, f.id`,
    (includeDisposed ?? true) ? 1 : 0,
    asOf ?? LAST_DATE,
  )

const FROM = `FROM fixed_assets f JOIN accounts a ON a.id = f.asset_account_id
  JOIN accounts d ON d.id = f.accum_account_id JOIN accounts e ON e.id = f.expense_account_id`
