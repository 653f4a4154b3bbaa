/** The dialog for the keys of other programs, and for webhooks. */
import './keys-and-webhooks'
