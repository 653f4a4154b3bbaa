/** The end of a period in the window. */
import './accountant-form'
import './close'
import './reconcile'
import './recurring'
import './workpaper-form'
