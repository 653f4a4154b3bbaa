/** Phones that send receipts to these books. */
import './capture'
