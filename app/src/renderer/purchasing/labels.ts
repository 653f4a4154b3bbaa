/** The states of purchase orders, in words. */

export const PO_SAYS: Record<string, string> = {
  draft: 'not sent yet',
  sent: 'with the supplier',
  closed: 'closed',
  cancelled: 'cancelled',
}
