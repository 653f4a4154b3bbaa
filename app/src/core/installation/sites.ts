/**
 * Every web address that is built into the program: those of the maker, and of the services that people are sent to.
 */

const MAKER = 'orvaneviziv.example'

/** Where payment links are made. */
export const STRIPE_API = 'https://api.stripe.com'

export const MAKER_SITE = `https://${MAKER}`
export const FEED_URL = `https://${MAKER}/releases/latest.json`
export const DOWNLOAD_URL = `https://${MAKER}/download`
export const SHARE_SITE = MAKER_SITE

/** The domains, each with its sub-domains, that may be opened in the person's browser. */
export const OPENED_DOMAINS = [
  'accounts.google.com',
  'plaid.com',
  'squareup.com',
  'squareupsandbox.com',
  'clover.com',
  MAKER,
]

/** Google's addresses for signing in to Google Drive and storing backups there. */
export const GOOGLE = {
  signIn: 'https://accounts.google.com/o/oauth2/v2/auth',
  tokens: 'https://oauth2.googleapis.com/token',
  files: 'https://www.googleapis.com/drive/v3/files',
  uploads: 'https://www.googleapis.com/upload/drive/v3/files',
  /** With this permission, the program reaches only files that it has made itself. */
  scope: 'https://www.googleapis.com/auth/drive.file',
}
