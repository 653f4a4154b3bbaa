/** Stock in the window. */
import './stock'
