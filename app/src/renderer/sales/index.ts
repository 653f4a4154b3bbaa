/** The screens and dialogs of sales. */
import './invoices'
import './credits'
import './deposits'
import './tax-return'
