/** The head of printed pages: the company's name, address, email and phone. */
import { nameFrom, textOf } from '../input'
import { type Books, getMeta, setMeta, transact } from '../ledger/books'

/** Empty fields are left out on the page. */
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

/** Changes the fields that are given. */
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
