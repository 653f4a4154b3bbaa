/** Invoices that customers pay by card, on a page at Stripe. */
import './money-in'
import './pay-link'
