/** The settings that say where something of the books is sent. They hold on this computer only once it has allowed them. */
import type { Link } from '../links'
import { type Books, getMeta, setMeta } from './books'

/** Each with what a person is told of the place. */
const ADDRESSES = {
  backup_external_dir: 'The folder that copies of the books go to',
  cloud_endpoint: 'The service that backups, feeds, receipts and share links go through',
  mail_host: 'The mail server, which is shown the mail password',
  share_site: 'The website on which share links are read',
}

type AddressKey = keyof typeof ADDRESSES

const linkTo = (key: AddressKey, address: string): Link => ({
  about: `${ADDRESSES[key]}: ${address}`,
  terms: [key, address],
})

/** An address, or null where none is set that this computer allows. */
export function getAddress(db: Books, key: AddressKey): string | null {
  const address = getMeta(db, key)
  return !address || db.links.has(linkTo(key, address)) ? address : null
}

/** Whoever sets an address here allows it. */
export function setAddress(db: Books, key: AddressKey, address: string | null): void {
  if (address) db.links.allow(linkTo(key, address))
  setMeta(db, key, address)
}

/** Every address in the books, allowed or not. */
export const addressLinks = (db: Books): Link[] =>
  (Object.keys(ADDRESSES) as AddressKey[]).flatMap((key) => {
    const address = getMeta(db, key)
    return address ? linkTo(key, address) : []
  })
