/** The screen of connections. */
import './connections'
