/** The dialog that mails an invoice or a quote. */
import './email-form'
