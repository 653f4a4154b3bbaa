/** Quotes, sales orders and jobs billed in stages, in the window. */
import './estimates'
import './sales-orders'
