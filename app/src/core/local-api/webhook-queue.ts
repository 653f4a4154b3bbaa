/**
 * The messages to webhooks. They wait in the company file, so they are delivered even if the computer was turned off
 * before.
 */
import { now } from '../dates'
import type { KeptSecret } from '../host'
import { idFrom } from '../input'
import { type Books, change, insert, row, rows, transact, update } from '../ledger/books'
import { allowedWebhooks, eventsOf, isEvent } from './webhooks'

/** After this many failures a message is given up, until somebody retries it. */
const MAX_TRIES = 8
const ERROR_MAX = 500

interface NewEvent {
  event: string
  /** The data of the message. */
  body?: object | null
}

/** Queues an event for every active webhook that has subscribed to it. */
export function queueEvent(db: Books, { event, body }: NewEvent): { queued: number; listeners: number } {
  if (!isEvent(event)) throw new Error(`Not an event: ${event}`)
  const text = JSON.stringify({ event, at: new Date().toISOString(), data: body ?? {} })
  return transact(db, () => {
    const listeners = rows<{ id: number; events_json: string }>(
      db,
      'SELECT id, events_json FROM webhooks WHERE active = 1',
    )
    const told = listeners.filter((webhook) => eventsOf(webhook).includes(event))
    for (const { id } of told) insert(db, 'webhook_queue', { webhook_id: id, event, body_json: text })
    return { queued: told.length, listeners: listeners.length }
  })
}

export interface DueDelivery extends KeptSecret {
  id: number
  webhook_id: number
  event: string
  body_json: string
  url: string
}

/**
 * The messages that are due, the oldest first and at most so many for each webhook. Webhooks that are not allowed on
 * this computer get none.
 */
export const dueDeliveries = (db: Books, mostForEach: number): DueDelivery[] =>
  allowedWebhooks(db).flatMap((webhookId) =>
    rows<DueDelivery>(
      db,
      `SELECT q.id, q.webhook_id, q.event, q.body_json, w.url, w.secret, w.secret_wrapped
       FROM webhook_queue q JOIN webhooks w ON w.id = q.webhook_id
       WHERE q.webhook_id = ? AND q.delivered_at IS NULL AND q.gave_up_at IS NULL AND q.next_try_at <= datetime('now')
       ORDER BY q.id LIMIT ?`,
      webhookId,
      mostForEach,
    ),
  )

export function markDelivered(db: Books, deliveryId: number): void {
  transact(db, () => {
    const { webhook_id } = existingDelivery(db, deliveryId)
    update(db, 'webhook_queue', deliveryId, { delivered_at: now(), last_error: '' })
    update(db, 'webhooks', webhook_id, { last_ok_at: now(), last_error: '' })
  })
}

/**
 * Records a failed attempt. The wait until the next one doubles each time: one minute at first, about an hour after the
 * seventh failure.
 */
export function markFailed(db: Books, deliveryId: number, why: string): { tries: number; gaveUp: boolean } {
  const error = why.slice(0, ERROR_MAX)
  return transact(db, () => {
    const { webhook_id, tries: before } = existingDelivery(db, deliveryId)
    const tries = before + 1
    const gaveUp = tries >= MAX_TRIES
    update(db, 'webhook_queue', deliveryId, { tries, last_error: error, ...(gaveUp && { gave_up_at: now() }) })
    if (!gaveUp) {
      const wait = `+${2 ** before} minutes`
      change(db, "UPDATE webhook_queue SET next_try_at = datetime('now', ?) WHERE id = ?", wait, deliveryId)
    }
    update(db, 'webhooks', webhook_id, { last_error: error })
    return { tries, gaveUp }
  })
}

function existingDelivery(db: Books, id: number): { webhook_id: number; tries: number } {
  const delivery = row<{ webhook_id: number; tries: number }>(
    db,
    'SELECT webhook_id, tries FROM webhook_queue WHERE id = ?',
    id,
  )
  if (!delivery) throw new Error(`No delivery ${id}`)
  return delivery
}

/**
 * Gives up what waited when a backup was made: it has gone out since, unless the books were lost at once. The person sees
 * it in the list, and may retry it.
 */
export const giveUpWaiting = (restored: Books): number =>
  change(
    restored,
    `UPDATE webhook_queue SET gave_up_at = datetime('now'), last_error = ?
     WHERE delivered_at IS NULL AND gave_up_at IS NULL`,
    'it waited when this backup was made, and was probably sent since',
  )

interface Retry {
  deliveryId?: number | null
  /** Retries all undelivered messages of this webhook. */
  webhookId?: number | null
}

/** Retries messages from the first attempt on, and returns their number. */
export function retryDelivery(db: Books, { deliveryId, webhookId }: Retry): number {
  const anew = "UPDATE webhook_queue SET tries = 0, gave_up_at = NULL, next_try_at = datetime('now') WHERE"
  if (deliveryId != null) return change(db, `${anew} id = ?`, idFrom(deliveryId, `No delivery ${deliveryId}`))
  if (webhookId == null) throw new Error('Name a delivery or a webhook to retry')
  return change(db, `${anew} webhook_id = ? AND delivered_at IS NULL`, idFrom(webhookId, `No webhook ${webhookId}`))
}

interface QueueState {
  delivered: number
  pending: number
  gaveUp: number
  /** The first undelivered messages, those that were given up at the top. */
  waiting: {
    id: number
    event: string
    tries: number
    last_error: string
    next_try_at: string
    gave_up_at: string | null
    url: string
  }[]
}

export function queueState(db: Books, { limit }: { limit?: number | null } = {}): QueueState {
  const counts = row<Omit<QueueState, 'waiting'>>(
    db,
    `SELECT COUNT(delivered_at) AS delivered,
       IFNULL(SUM(delivered_at IS NULL AND gave_up_at IS NULL), 0) AS pending,
       IFNULL(SUM(delivered_at IS NULL AND gave_up_at IS NOT NULL), 0) AS gaveUp
     FROM webhook_queue`,
  )
  const waiting = rows<QueueState['waiting'][number]>(
    db,
    `SELECT q.id, q.event, q.tries, q.last_error, q.next_try_at, q.gave_up_at, w.url
     FROM webhook_queue q JOIN webhooks w ON w.id = q.webhook_id
     WHERE q.delivered_at IS NULL ORDER BY q.gave_up_at IS NULL, q.id LIMIT ?`,
    limit ?? 50,
  )
  return { delivered: 0, pending: 0, gaveUp: 0, ...counts, waiting }
}
