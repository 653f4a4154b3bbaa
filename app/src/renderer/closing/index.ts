/** The end of a period in the window. */
import './close'
import './reconcile'
import './recurring'
