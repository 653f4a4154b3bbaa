/** Puts this program into an AI app's settings, and leaves all else in them as it was. */
import { isDeepStrictEqual } from 'node:util'
import { parse } from 'smol-toml'
import type { Installing } from './ai-apps'

export interface Merged {
  text: string
  /** Whether the app knew this program already. */
  replaced: boolean
}

export interface Server {
  /** What the app starts to speak with this program. */
  command: string
  args: string[]
  env?: Record<string, string>
}

/** This program as an app's settings name it; null where they do not. */
export function serverIn(existing: string, key: Installing['key']): Server | null {
  try {
    const settings = key === 'toml' ? parse(withoutMark(existing)) : JSON.parse(withoutMark(existing))
    const { command, args, env } = settings[key === 'toml' ? 'mcp_servers' : key].orvane
    return typeof command === 'string' && Array.isArray(args) ? { command, args: args.map(String), env } : null
  } catch {
    return null
  }
}

/** `key` is what the app's servers stand under, `whose` says whose settings they are: "Cursor's". */
export function mergeServersJson(existing: string, entry: object, key: string, whose: string): Merged {
  const settings = settingsIn(existing, whose)
  const found = settings[key]
  const servers = isRecord(found) ? found : {}
  const merged = { ...settings, [key]: { ...servers, orvane: entry } }
  return { text: `${JSON.stringify(merged, null, 2)}\n`, replaced: Object.hasOwn(servers, 'orvane') }
}

function settingsIn(existing: string, whose: string): Record<string, unknown> {
  const text = withoutMark(existing).trim()
  if (!text) return {}
  let settings: unknown
  try {
    settings = JSON.parse(text)
  } catch {
    throw new Error(
      `${whose} settings file is not plain JSON at the moment, so Orvane left it alone. Use Copy it instead, under Another app, or setting it up by hand.`,
    )
  }
  if (isRecord(settings)) return settings
  throw new Error(unexpected(whose))
}

const unexpected = (whose: string): string =>
  `${whose} settings file is not the shape Orvane expects, so it was left alone. Use Copy it instead.`

const isRecord = (value: unknown): value is Record<string, unknown> =>
  value !== null && typeof value === 'object' && !Array.isArray(value)

/** Without the mark that some editors put before a text. */
const withoutMark = (text: string): string => text.replace(/^\uFEFF/, '')

/** Drops this program's own tables, and puts the new ones at the end. Every other line stays, comments too. */
export function mergeCodexToml(existing: string, block: string, whose: string): Merged {
  let isOurs = false
  let replaced = false
  const kept = withoutMark(existing)
    .split(/\r?\n/)
    .filter((line) => {
      const table = tableIn(line)
      if (table) isOurs = table[0] === 'mcp_servers' && table[1] === 'orvane'
      replaced ||= isOurs
      return !isOurs
    })
  while (kept.at(-1)?.trim() === '') kept.pop()
  const text = [...kept, ...(kept.length ? [''] : []), block.trimEnd(), ''].join('\n')
  if (!isSameBesideUs(existing, text)) throw new Error(unexpected(whose))
  return { text, replaced }
}

/** The name of the table that a line begins, as TOML reads it; null for any other line. */
function tableIn(line: string): string[] | null {
  if (!/^\s*\[/.test(line)) return null
  try {
    const names = []
    for (let table: unknown = parse(line); isRecord(table); ) {
      const [entry] = Object.entries(table)
      if (entry) names.push(entry[0])
      table = entry?.[1]
    }
    return names
  } catch {
    return null
  }
}

/**
 * Whether both texts can be read, and say the same of all but this program. Where it stands in another form than a table,
 * the app could read none of its settings any more.
 */
function isSameBesideUs(before: string, after: string): boolean {
  try {
    const [one, other] = [before, after].map((text) => {
      const { mcp_servers: servers, ...settings } = parse(withoutMark(text), { integersAsBigInt: 'asNeeded' })
      const { orvane, ...others } = Object(servers)
      return { settings, others }
    })
    return isDeepStrictEqual(one, other)
  } catch {
    return false
  }
}
