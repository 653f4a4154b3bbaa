/** The register of fixed assets: what the business bought to keep, such as a mower, a trailer or a laptop. */
import type { AccountRow } from '../ledger/accounts'
import { type Books, row, rows } from '../ledger/books'

export const METHODS = ['straight_line', 'declining_balance', 'none'] as const
export type DepreciationMethod = (typeof METHODS)[number]

export interface AssetRow {
  id: number
  name: string
  description: string
  /** Where the cost is carried, where its depreciation builds up, and where that is charged to. */
  asset_account_id: number
  accum_account_id: number
  expense_account_id: number
  acquired_date: string
  cost_cents: number
  /** What it is expected to be worth at the end: less than the cost. */
  salvage_cents: number
  method: DepreciationMethod
  /** For the straight line only. */
  life_months: number | null
  /** A year's, in basis points, for the declining balance only. */
  rate_bp: number | null
  disposed_date: string | null
  disposal_entry_id: number | null
  note: string
  created_at: string
  class_id: number | null
  /** The last month end for which it had been depreciated when it was recorded here; null for what was bought since. */
  charged_through: string | null
  /** What had been charged of it by then. */
  charged_cents: number | null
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

/** In the order in which they were acquired. */
export const listAssets = (db: Books, { includeDisposed }: { includeDisposed?: boolean | null } = {}): AssetListRow[] =>
  rows(
    db,
    `SELECT f.*, a.code AS asset_code, d.code AS accum_code, e.code AS expense_code
     ${FROM} WHERE f.disposed_date IS NULL OR ? ORDER BY f.acquired_date, f.id`,
    (includeDisposed ?? true) ? 1 : 0,
  )

const FROM = `FROM fixed_assets f JOIN accounts a ON a.id = f.asset_account_id
  JOIN accounts d ON d.id = f.accum_account_id JOIN accounts e ON e.id = f.expense_account_id`
