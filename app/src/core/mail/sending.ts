/**
 * Sends mail from the business's own account, one message at a time when a person asks for it, and records what was
 * sent.
 */
import type { ConnectionOptions } from 'node:tls'
import type { SecretStore } from '../host'
import { textOf } from '../input'
import { type Books, insert, rows } from '../ledger/books'
import { buildMessage, type Letter } from './message'
import { emailFrom, mailPassword, mailSettings } from './settings'
import { sendMail } from './smtp'

export interface OutgoingMail extends Pick<Letter, 'to' | 'toName' | 'subject' | 'text' | 'html' | 'attachments'> {
  kind: 'invoice' | 'quote' | 'test'
  /** The invoice or the quote that it is about. */
  refId?: number
}

/** What sending needs from this computer. */
export interface Means {
  secrets?: SecretStore
  tls?: ConnectionOptions
}

export async function sendMailMessage(db: Books, { kind, refId, ...letter }: OutgoingMail, means: Means) {
  const { from, fromName, replyTo, host, port, user } = mailSettings(db)
  if (!from) throw new Error('No sending address is set up yet.')
  if (!host) throw new Error('No mail server is set up yet.')
  const to = emailFrom(letter.to, `${textOf(letter.to).trim() || 'That'} is not an email address.`)
  const pass = mailPassword(db, means.secrets)
  if (user && !pass) {
    throw new Error('The mail password is not available on this computer. Put it in again under Email.')
  }
  const message = buildMessage({ ...letter, from, fromName, replyTo, to })
  await sendMail({ host, port, user, pass, from, to: [to], message, tls: means.tls })
  noteSent(db, { kind, ref_id: refId ?? null, to_address: to, subject: letter.subject })
  return { sent: true, to, encrypted: true }
}

interface SentMail {
  kind: OutgoingMail['kind']
  ref_id: number | null
  to_address: string
  subject: string
}

function noteSent(db: Books, sent: SentMail): void {
  try {
    insert(db, 'mail_sent', { ...sent })
  } catch {
    // The company was closed meanwhile, or the disk is full. The mail has gone out all the same: an error here would
    // make somebody send it again.
  }
}

/** The mail that went out with an invoice or a quote, the newest first. */
export const sentFor = (
  db: Books,
  { kind, refId }: { kind: string; refId: number },
): (SentMail & { id: number; sent_at: string })[] =>
  rows(db, 'SELECT * FROM mail_sent WHERE kind = ? AND ref_id = ? ORDER BY sent_at DESC, id DESC', kind, refId)
