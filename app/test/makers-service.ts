/** A stand-in for the maker's services, with new books that use its address. */
import type { Keeper } from '../src/core/phones/pairing'
import { setCloudSettings } from '../src/core/services/settings'
import { newBooks } from './books'
import { hostWith, SECRETS } from './host'
import { openLoopback, type Routes } from './loopback'

export const SERVICE = 'https://services.example'

export async function withService(routes: Routes) {
  const service = await openLoopback(SERVICE, routes)
  const db = newBooks()
  setCloudSettings(db, { endpoint: SERVICE })
  const host = hostWith({ fetch: service.fetch, serviceCredential: 'Sesame', secrets: SECRETS })
  const by: Keeper = { host, installationId: 'here' }
  return { service, db, by }
}
