/** The screens and dialogs for closing: reconciling, recurring transactions and the accountant's copy. */
import './accountant-form'
import './close'
import './copy-strip'
import './reconcile'
import './recurring'
import './workpaper-form'
