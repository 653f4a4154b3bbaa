/** Jobs in the window. */
import './jobs'
