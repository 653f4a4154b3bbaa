/** Lists sales orders: all of them, and those still to be delivered. */
import { compareDates, today } from '../dates'
import { oneOf } from '../input'
import { type Books, rows } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { LAST_DATE, type RowRange, rowRangeOf } from '../ledger/ranges'
import { shippedMilli } from './order-fulfilment'
import { ORDERS, openAgain } from './order-status'
import { type OrderRow, type OrderStatus, SO_STATUSES } from './orders'

interface ListedOrder
  extends Pick<
    OrderRow,
    'id' | 'number' | 'customer_id' | 'order_date' | 'promised_date' | 'status' | 'customer_ref' | 'memo'
  > {
  customer_name: string
  subtotal: number
  orderedMilli: number
  shippedMilli: number
  remainingCents: number
  /** Whether everything has been invoiced. */
  complete: boolean
}

export interface OrderListOptions extends RowRange {
  status?: OrderStatus | null
  customerId?: number | null
  /** True for drafts and open orders, false for closed and cancelled ones. */
  open?: boolean | null
  /** Only open orders whose promised day has passed. */
  late?: boolean | null
  /** The day to judge lateness by, in place of the current one. */
  asOf?: string | null
}

/** The quantity of an order line that is still to be invoiced, in SQL. */
const remainingOf = (l: string): string => `MAX(${l}.qty_milli - ${l}.shipped, 0)`

/** Every order with its total and what is still to be invoiced, newest first. */
export function listSalesOrders(db: Books, options: OrderListOptions = {}): ListedOrder[] {
  const { customerId, open, late } = options
  const status = options.status ? oneOf(options.status, SO_STATUSES, `Not an order status: ${options.status}`) : null
  return rows<Omit<ListedOrder, 'complete'> & { remainingMilli: number }>(
    db,
    `SELECT o.id, o.number, o.customer_id, o.order_date, o.promised_date, o.status, o.customer_ref, o.memo,
       c.name AS customer_name, SUM(l.amount_cents) AS subtotal, SUM(l.qty_milli) AS orderedMilli,
       SUM(l.shipped) AS shippedMilli, SUM(${remainingOf('l')}) AS remainingMilli,
       SUM((${remainingOf('l')} * l.unit_price_cents + 500) / 1000) AS remainingCents
     FROM (SELECT * FROM ${ORDERS}
           WHERE ${customerId ? 'customer_id = @customerId' : 'TRUE'} AND ${status ? 'status = @status' : 'TRUE'}
             AND ${typeof open === 'boolean' ? "(status IN ('draft', 'open')) = @open" : 'TRUE'}
             AND ${late ? "status = 'open' AND promised_date < @lateOn" : 'TRUE'}
           ORDER BY order_date DESC, id DESC LIMIT @limit OFFSET @offset) o
     JOIN customers c ON c.id = o.customer_id
     JOIN (SELECT l.*, ${shippedMilli('l')} AS shipped FROM so_lines l) l ON l.so_id = o.id
     GROUP BY o.id ORDER BY o.order_date DESC, o.id DESC`,
    {
      customerId: customerId ?? null,
      status,
      open: typeof open === 'boolean' ? Number(open) : null,
      lateOn: options.late ? options.asOf || today() : null,
      ...openAgain(db),
      ...rowRangeOf(options),
    },
  ).map(({ remainingMilli, ...order }) => ({ ...order, complete: remainingMilli === 0 }))
}

interface OpenOrdersReport {
  asOf: string
  rows: (ListedOrder & { late: boolean })[]
  owedCents: number
  lateCount: number
}

/** The open orders that customers wait for, by the promised date, so that late ones come first. */
export function openOrders(db: Books, { asOf }: { asOf?: string | null } = {}): OpenOrdersReport {
  const day = asOf || today()
  const waiting = listSalesOrders(db, { status: 'open' })
    .filter(({ complete }) => !complete)
    .map((order) => ({ ...order, late: isLate(order, day) }))
    .sort((one, other) => compareDates(one.promised_date ?? LAST_DATE, other.promised_date ?? LAST_DATE))
  return {
    asOf: day,
    rows: waiting,
    owedCents: sumOf(waiting, ({ remainingCents }) => remainingCents),
    lateCount: waiting.filter(({ late }) => late).length,
  }
}

export const isLate = ({ promised_date }: Pick<OrderRow, 'promised_date'>, day: string): boolean =>
  promised_date !== null && promised_date < day
