/** Stock in the window. */
import './goods-to-count'
import './stock'
