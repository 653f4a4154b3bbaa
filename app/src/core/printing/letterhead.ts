/** Who a printed page comes from. */
import { type Books, getMeta } from '../ledger/books'

/** What is empty leaves no line. */
export interface Letterhead {
  name: string
  address?: string | null
  email?: string | null
  phone?: string | null
}

export const letterheadOf = (db: Books): Letterhead => ({
  name: getMeta(db, 'company_name') ?? '',
  address: getMeta(db, 'company_address'),
  email: getMeta(db, 'company_email'),
  phone: getMeta(db, 'company_phone'),
})
