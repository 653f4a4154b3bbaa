/** The screens and dialogs of the general ledger. */
import './accounts'
import './booked-twice'
import './journal'
import './moved-duties'
import './reports'
import './beginning-form'
