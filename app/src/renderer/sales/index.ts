/** The screens and dialogs of sales. */
import './invoices'
import './credits'
import './deposits'
import './paid-together'
import './tax-return'
