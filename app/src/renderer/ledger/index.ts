/** The screens and dialogs of the general ledger. */
import './accounts'
import './journal'
import './moved-duties'
import './reports'
