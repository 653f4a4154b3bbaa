/** Adds this program to an AI app's settings, and leaves everything else in them unchanged. */
import { isDeepStrictEqual } from 'node:util'
import { parse } from 'smol-toml'
import type { Installing } from './ai-apps'

export interface Merged {
  text: string
  /** Whether the settings had an entry for this program before. */
  replaced: boolean
}

interface Server {
  /** The command that the app runs to reach this program. */
  command: string
  args: string[]
  env?: Record<string, string>
}

/** This program's entry in an app's settings; null when there is none. */
export function serverIn(existing: string, key: Installing['key']): Server | null {
  try {
    const settings = key === 'toml' ? parse(withoutMark(existing)) : JSON.parse(withoutMark(existing))
    const { command, args, env } = settings[key === 'toml' ? 'mcp_servers' : key].orvane
    return typeof command === 'string' && Array.isArray(args) ? { command, args: args.map(String), env } : null
  } catch {
    return null
  }
}

/**
 * Adds the entry to JSON settings. `key` is the name of the list of servers; `whose` is for messages, such as
 * "Cursor's".
 */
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

/** Removes the byte order mark that some editors put at the start of a file. */
const withoutMark = (text: string): string => text.replace(/^\uFEFF/, '')

/** Replaces this program's tables in TOML settings. All other lines stay as they are, comments too. */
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

/** The parts of a table's name, if the line begins a table; otherwise null. */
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
 * Whether both texts are valid and differ only in this program's entry. If that entry was not written as a table, the
 * new file would be invalid, and the app could not read any of its settings.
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
