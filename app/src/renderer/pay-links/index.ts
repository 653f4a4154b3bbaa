/** The dialogs for pay links, with which customers pay invoices by card on a page at Stripe. */
import './money-in'
import './pay-link'
