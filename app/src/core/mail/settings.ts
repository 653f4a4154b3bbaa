/**
 * The settings of the business's own mail account. Its password is encrypted by the operating system, and can be read
 * only on the computer where it was typed.
 */
import { type SecretStore, unwrapped } from '../host'
import { textFrom, textOf, wholeFrom } from '../input'
import { getAddress, setAddress } from '../ledger/addresses'
import { type Books, getMeta, setMeta, transact } from '../ledger/books'

const USUAL_PORT = 587

interface MailSettings {
  /** The address that mail goes out from. */
  from: string
  fromName: string
  replyTo: string
  host: string
  port: number
  user: string
  hasPassword: boolean
}

export function mailSettings(db: Books): MailSettings {
  const setting = (key: string) => getMeta(db, `mail_${key}`) ?? ''
  return {
    from: setting('from'),
    fromName: setting('from_name'),
    replyTo: setting('reply_to'),
    host: getAddress(db, 'mail_host') ?? '',
    port: Number(setting('port')) || USUAL_PORT,
    user: setting('user'),
    hasPassword: setting('pass_wrapped') !== '',
  }
}

interface MailAccount {
  from: string
  fromName?: string | null
  replyTo?: string | null
  host: string
  port?: number | null
  /** The user name at the server; the email address, if left out. */
  user?: string | null
}

export function setMailSettings(db: Books, account: MailAccount): MailSettings {
  const from = emailFrom(account.from, 'That does not look like an email address.')
  const replyTo = textOf(account.replyTo).trim()
  if (replyTo) emailFrom(replyTo, 'The reply-to address does not look like an email address.')
  const host = textFrom(account.host, 'A mail server is needed, smtp.gmail.com, for example.').trim()
  const port = wholeFrom(account.port ?? USUAL_PORT, 'That is not a port number.', 1, 65_535)
  return transact(db, () => {
    // A password is shown only to the server that it was typed for. One that came before any server is for this one.
    const before = getMeta(db, 'mail_host')
    if (before && (before !== host || mailSettings(db).port !== port)) forgetMailPassword(db)
    setMeta(db, 'mail_from', from)
    setMeta(db, 'mail_from_name', textOf(account.fromName).trim())
    setMeta(db, 'mail_reply_to', replyTo)
    setAddress(db, 'mail_host', host)
    setMeta(db, 'mail_port', port)
    setMeta(db, 'mail_user', textOf(account.user).trim() || from)
    return mailSettings(db)
  })
}

/** Checks an email address. Throws the refusal if it is none. */
export function emailFrom(value: unknown, refusal: string): string {
  const address = textOf(value).trim()
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw new Error(refusal)
  return address
}

export function setMailPassword(db: Books, password: string, secrets?: SecretStore): { stored: true } {
  // Not trimmed: a password may begin or end with a blank.
  if (!textOf(password)) throw new Error('No password was given.')
  if (!secrets?.available()) {
    throw new Error(
      'This computer will not store a password safely, so this program will not store one at all. Your mail password is not going in the company file.',
    )
  }
  setMeta(db, 'mail_pass_wrapped', secrets.encrypt(textOf(password)))
  return { stored: true }
}

export function forgetMailPassword(db: Books): { forgotten: true } {
  setMeta(db, 'mail_pass_wrapped', null)
  return { forgotten: true }
}

/** The password, or empty text on a computer that cannot read it. */
export const mailPassword = (db: Books, secrets?: SecretStore): string =>
  unwrapped(getMeta(db, 'mail_pass_wrapped'), secrets) ?? ''

interface KnownServer {
  host: string
  port: number
  note: string
}

const GMAIL = { host: 'smtp.gmail.com', port: 587, note: 'Gmail needs an app password, not your normal one.' }
const OUTLOOK = { host: 'smtp-mail.outlook.com', port: 587, note: '' }
const YAHOO = { host: 'smtp.mail.yahoo.com', port: 587, note: 'Yahoo needs an app password.' }

const SERVERS = new Map<string | undefined, KnownServer>([
  ['gmail.com', GMAIL],
  ['googlemail.com', GMAIL],
  ['outlook.com', OUTLOOK],
  ['hotmail.com', OUTLOOK],
  ['live.com', OUTLOOK],
  ['yahoo.com', YAHOO],
])

/** The mail server of a large provider, by the email address; null for any other address. */
export const guessServer = (address: string): KnownServer | null =>
  SERVERS.get(textOf(address).toLowerCase().split('@')[1]) ?? null
