/** The general ledger in the window. */
import './accounts'
import './journal'
import './moved-duties'
import './reports'
