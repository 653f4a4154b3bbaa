/** The screens and dialogs of quotes and sales orders. */
import './estimates'
import './sales-orders'
