/** The dialogs for phones that send receipts. */
import './capture'
