/** Damages data at random, to test how the program handles broken or malicious input. */
import type { Chance } from './chance'

const MISFITS = [
  ...[null, true, {}, [], [null], { length: 3 }, '', 'abc', -1, 0, 0.5, 2 ** 53 - 1, 2 ** 60],
  ...['__proto__', '../../company.orvane', 'half\0 typed \ud83d', 'A'.repeat(30_000)],
]

/** A record with one of its parts replaced by a wrong value, or all of it. */
export function spoiltRecord(record: unknown, by: Chance): unknown {
  const parts = Object.entries(Object(record))
  if (typeof record !== 'object' || parts.length === 0 || by.below(5) === 0) return by.pick(MISFITS)
  const [name, part] = by.pick(parts)
  if (!Array.isArray(record)) return { ...record, [name]: spoiltRecord(part, by) }
  return by.pick([record.with(Number(name), spoiltRecord(part, by)), [...record, ...record]])
}

const SPLINTERS = [
  ...['"', '<', '>', '\0', '\t', ',', '\n', '\r', '(', '-', '=', 'é', '\ufeff', '&#x110000;', '1.005', '13/13/2026'],
  ...['__proto__', '9'.repeat(16), '9'.repeat(400), 'A'.repeat(30_000)],
]

/** A file in which parts are missing, doubled, swapped or overwritten. */
export function spoiltBytes(bytes: Buffer, by: Chance): Buffer {
  const places = [by.below(bytes.length + 1), by.below(bytes.length + 1)]
  const [from, to] = [Math.min(...places), Math.max(...places)]
  const [before, part, after] = [bytes.subarray(0, from), bytes.subarray(from, to), bytes.subarray(to)]
  const splinter = Buffer.from(by.pick(SPLINTERS))
  const spoilt = Buffer.concat(
    by.pick([
      [before],
      [before, after],
      [after, before],
      [before, part, part, after],
      [before, splinter, part, after],
      [before, splinter, bytes.subarray(from + by.below(12))],
      [before, Buffer.of(by.below(256)), bytes.subarray(from + 1)],
    ]),
  )
  return by.below(2) ? spoilt : spoiltBytes(spoilt, by)
}
