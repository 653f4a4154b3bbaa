/** Buying in the window. */
import './bills'
import './orders'
import './vendor-credits'
