/** Every web address that the program knows of: the maker's own, and the services it hands people off to. */

const MAKER = 'orvaneviziv.example'

/** Where links are made on which customers pay by card. */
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

/** Where a person lets the program into their Google Drive, and where it keeps copies there. */
export const GOOGLE = {
  signIn: 'https://accounts.google.com/o/oauth2/v2/auth',
  tokens: 'https://oauth2.googleapis.com/token',
  files: 'https://www.googleapis.com/drive/v3/files',
  uploads: 'https://www.googleapis.com/upload/drive/v3/files',
  /** Reaches only what the program itself has made. */
  scope: 'https://www.googleapis.com/auth/drive.file',
}
