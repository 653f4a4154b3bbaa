/** What a key of the local API may do. It draws from what people's roles are made of, but for what rules over others. */
import { AREAS, type Area, type Capability, needs, ROLES } from '../access/permissions'
import { ownValue } from '../input'

export type Scope = `${Area}.${'read' | 'write'}`

export interface AvailableScope {
  scope: Scope
  area: Area
  mode: 'read' | 'write'
}

export const availableScopes = (): AvailableScope[] =>
  (Object.keys(AREAS) as Area[]).flatMap((area) =>
    (['read', 'write'] as const).map((mode) => ({ scope: `${area}.${mode}` as const, area, mode })),
  )

const SCOPES: ReadonlySet<unknown> = new Set(availableScopes().map(({ scope }) => scope))

export const isScope = (capability: unknown): capability is Scope => SCOPES.has(capability)

/** What a role holds, as far as a key can. */
export function scopesOfRole(name: string): Scope[] {
  const role = ownValue<(typeof ROLES)[keyof typeof ROLES]>(ROLES, name)
  if (!role) throw new Error(`Not a role: ${name}`)
  return [...role.holds].filter(isScope).sort()
}

/**
 * What is done in the program's own window alone, whatever a key may do: with these, a copy of the books could go anywhere
 * unsealed, or be sealed so that its owner opens nothing.
 */
const FOR_THE_WINDOW = [
  // Passphrases, where the copies go, and which of them are deleted.
  /^backup:(?!(status|list)$)/,
  /^(cloud|drive):(?!(status|list|send)$)/,
  // Whoever has a link reads the reports.
  /^share:/,
  // What lets into the business's accounts elsewhere, and a phone into these books.
  /^(card:connectKey|mail:forget|phone:pair)$/,
]

/** The capability that a key needs for an operation; null when no key can ever run it. */
export const keyNeeds = (op: string): Capability | null =>
  FOR_THE_WINDOW.some((those) => those.test(op)) ? null : needs(op)

export type KeyVerdict = { ok: true; need: Capability } | { ok: false; why: string }

/** Whether a key with these scopes may run an operation. Unlike a person's role, a scope that writes reads nothing. */
export function mayToken(scopes: readonly Scope[], op: string): KeyVerdict {
  const need = keyNeeds(op)
  if (!need) {
    const why = needs(op)
      ? 'It is done in the window of Orvane alone.'
      : 'It is not classified, and an unclassified operation is refused.'
    return { ok: false, why: `${op} is not available over the API. ${why}` }
  }
  if ((scopes as readonly Capability[]).includes(need)) return { ok: true, need }
  return { ok: false, why: `${op} needs the ${need} scope, and this token has ${scopes.join(', ')}.` }
}
