/** The general ledger in the window. */
import './accounts'
import './journal'
import './reports'
