/** Brings a company file up to date: every module's tables and columns, in the one order that they rely on. */
import { migrateUsers } from './access/tables'
import { migrateAssets } from './assets/tables'
import { migrateBankFeed, migrateCardFeed, migrateImport } from './banking/tables'
import { migrateClose, migrateReconcile, migrateRecurring } from './closing/tables'
import { migrateDocuments } from './documents/tables'
import { type Books, transact } from './ledger/books'
import { type Migration, partsOf } from './ledger/schema'
import { migrateBudgets, migrateClasses } from './ledger/tables'
import { migrateIntegrations } from './local-api/tables'
import { migrateMail } from './mail/tables'
import { migrateIifImports } from './migration/tables'
import { migratePayLinks } from './pay-links/tables'
import { migratePayroll } from './payroll/tables'
import { migratePhones } from './phones/tables'
import { migrateChecks, migratePayables, migratePurchases, migrateVendorCredits } from './purchasing/tables'
import { migrateEstimates, migrateOrders, migrateProgress } from './quotes/tables'
import { migrateCredits, migrateDeposits, migrateSales } from './sales/tables'
import { migrateShares } from './share-links/tables'
import { migrateInventory, migrateStockroom } from './stockroom/tables'

/** Each can run on every open: it makes what is missing and leaves the rest alone. */
const migrations: Migration[] = [
  migrateSales,
  migrateDocuments,
  migrateReconcile,
  migrateClose,
  migratePayables,
  migrateImport,
  migrateRecurring,
  migrateEstimates,
  migrateCredits,
  migrateVendorCredits,
  migrateInventory,
  migrateAssets,
  migrateBudgets,
  migrateChecks,
  migrateBankFeed,
  migrateCardFeed,
  migratePhones,
  migrateMail,
  migratePurchases,
  migrateProgress,
  migrateDeposits,
  migrateShares,
  migrateClasses,
  migrateOrders,
  migrateStockroom,
  migrateIntegrations,
  migrateIifImports,
  migratePayroll,
  migratePayLinks,
  // Last, when the journal has its final shape.
  migrateUsers,
]

export function migrateAll(db: Books): void {
  transact(db, () => {
    const found = partsOf(db)
    for (const migrate of migrations) migrate(db, found)
  })
}
