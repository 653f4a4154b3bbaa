/** The end of a period in the window. */
import './accountant-form'
import './close'
import './copy-strip'
import './reconcile'
import './recurring'
import './workpaper-form'
