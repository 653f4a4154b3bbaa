/** The screens and dialogs of purchasing. */
import './bills'
import './orders'
import './vendor-credits'
