/** The general ledger in the window. */
import './accounts'
import './cash-flow'
import './class-report'
import './journal'
import './reports'
