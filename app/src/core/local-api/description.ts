/** Describes the local API to the programs that use it. */
import type { Capability } from '../access/operations'
import { keyNeeds } from './scopes'
import { EVENTS } from './webhooks'

const byName = new Intl.Collator('en').compare

/** Describes the operations with these names, and the scopes that they need. */
export function describeApi(names: readonly string[]) {
  const operations = names
    .toSorted(byName)
    .flatMap((name) => ({ name, needs: keyNeeds(name) }))
    .filter((operation): operation is { name: string; needs: Capability } => operation.needs !== null)
  const scopes = [...new Set(operations.map((operation) => operation.needs))].sort(byName)
  return {
    kind: 'orvane-api',
    version: 1,
    transport: 'POST /api with {op, payload}, Authorization: Bearer vxk_...',
    operations,
    scopes: scopes.map((scope) => ({
      scope,
      operations: operations.filter((operation) => operation.needs === scope).map(({ name }) => name),
    })),
    events: EVENTS,
    unavailable: names.filter((name) => !keyNeeds(name)).sort(),
  }
}

export type ApiDescription = ReturnType<typeof describeApi>
