/** The register of fixed assets: things that the business keeps for years, such as a mower, a trailer or a laptop. */
import type { AccountRow } from '../ledger/accounts'
import { type Books, row, rows } from '../ledger/books'
import { LAST_DATE } from '../ledger/ranges'
import { leftOn } from './entries'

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
  /** The day on which it left the books; null while they have it, also if its disposal was taken back. */
  disposed_date: string | null
  disposal_entry_id: number | null
  /** The entries of earlier disposals that were taken back, as a JSON list of ids. */
  earlier_disposals: string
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
    `SELECT f.*, ${leftOn('f', '@lastDay')} AS disposed_date, a.code AS asset_code, a.name AS asset_account,
       d.code AS accum_code, e.code AS expense_code, e.name AS expense_account
     ${FROM} WHERE f.id = @id`,
    { id, lastDay: LAST_DATE },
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

interface ListedAssets {
  includeDisposed?: boolean | null
  /**
   * With this day, also those that were still on the register then, although they were recorded by mistake. One that the
   * books did not have then says so, although its disposal has been taken back since.
   */
  asOf?: string | null
}

/** The assets by the date on which they were acquired. */
export const listAssets = (db: Books, { includeDisposed, asOf }: ListedAssets = {}): AssetListRow[] =>
  rows<AssetListRow>(
    db,
    `SELECT f.*, IFNULL(${leftOn('f', '@asOf')}, ${leftOn('f', '@lastDay')}) AS disposed_date,
       a.code AS asset_code, d.code AS accum_code, e.code AS expense_code
     ${FROM} WHERE f.voided_on IS NULL OR f.voided_on > MAX(f.acquired_date, @asOf)
     ORDER BY f.acquired_date, f.id`,
    { asOf: asOf ?? LAST_DATE, lastDay: LAST_DATE },
  ).filter(({ disposed_date }) => (includeDisposed ?? true) || disposed_date === null)

const FROM = `FROM fixed_assets f JOIN accounts a ON a.id = f.asset_account_id
  JOIN accounts d ON d.id = f.accum_account_id JOIN accounts e ON e.id = f.expense_account_id`
