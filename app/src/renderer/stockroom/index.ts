/** The screen and dialogs of stock. */
import './goods-to-count'
import './stock'
