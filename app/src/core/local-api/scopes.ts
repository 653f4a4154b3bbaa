/**
 * The scopes that a key can have. They are the rights of people's roles, except those over the company and other
 * people.
 */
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

/** The rights of a role that a key can have. */
export function scopesOfRole(name: string): Scope[] {
  const role = ownValue<(typeof ROLES)[keyof typeof ROLES]>(ROLES, name)
  if (!role) throw new Error(`Not a role: ${name}`)
  return [...role.holds].filter(isScope).sort()
}

/**
 * Operations that work only in the program's window, whatever scopes a key has. With them, a program could send
 * unencrypted copies of the books anywhere, or encrypt them so that the owner cannot open them.
 */
const FOR_THE_WINDOW = [
  // They concern passphrases, the places of backups, or deleting them.
  /^backup:(?!(status|list)$)/,
  /^(cloud|drive):(?!(status|list|send)$)/,
  // Whoever has a share link can read the reports.
  /^share:/,
  // They concern access to the business's other accounts, or give a phone access to these books.
  /^(card:connectKey|mail:forget|phone:pair)$/,
]

/** The scope that a key needs for an operation; null when no key may run it. */
export const keyNeeds = (op: string): Capability | null =>
  FOR_THE_WINDOW.some((those) => those.test(op)) ? null : needs(op)

export type KeyVerdict = { ok: true; need: Capability } | { ok: false; why: string }

/**
 * Whether a key with these scopes may run an operation. Unlike in a person's role, writing does not include reading.
 */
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
