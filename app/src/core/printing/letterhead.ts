/** Who a printed page comes from: the company's name, and what it says of itself below. */
import { nameFrom, textOf } from '../input'
import { type Books, getMeta, setMeta, transact } from '../ledger/books'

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

/** Changes what is given, and leaves the rest as it is. */
export function changeLetterhead(db: Books, { name, address, email, phone }: Partial<Letterhead>): void {
  const settings = {
    company_name: name == null ? null : nameFrom(name, 'A company needs a name.'),
    company_address: address,
    company_email: email,
    company_phone: phone,
  }
  transact(db, () => {
    for (const [key, text] of Object.entries(settings)) if (text != null) setMeta(db, key, textOf(text).trim())
  })
}
