/** Draws a short text as a QR code (ISO/IEC 18004), which a phone's camera reads off the screen. */
import { payload } from './qr-codewords'

/** Rows of modules from the upper left corner: true is dark. */
type Modules = boolean[][]

/** A code before the data is placed in it: undefined where the data will go. */
type Patterns = (boolean | undefined)[][]

export function encode(text: string): Modules {
  const { version, codewords } = payload(text)
  const patterns = patternsOf(version)
  const data = placeData(patterns, codewords)
  // One of eight masks is laid over the data, to mix light and dark. The one that is easiest for a camera to read wins,
  // among equals the first.
  const [best] = MASKS.map((isTurned, mask) => {
    const modules = patterns.map((row, i) => row.map((module, j) => module ?? data[i]?.[j] !== isTurned(i, j)))
    writeFormat(modules, mask)
    return { modules, penalty: penaltyOf(modules) }
  }).sort((one, other) => one.penalty - other.penalty)
  return best?.modules ?? []
}

function put(modules: Patterns, row: number, column: number, isDark: boolean): void {
  const line = modules[row]
  if (line && column in line) line[column] = isDark
}

/** The fixed patterns of a version, by which a camera finds the code and counts its rows. */
function patternsOf(version: number): Patterns {
  const size = 4 * version + 17
  const patterns: Patterns = Array.from({ length: size }, () => Array(size).fill(undefined))
  /** Draws rings around a centre, leaving out what lies outside the code. */
  const square = (row: number, column: number, reach: number, lightRings: number[]) => {
    for (let i = -reach; i <= reach; i++) {
      for (let j = -reach; j <= reach; j++) {
        put(patterns, row + i, column + j, !lightRings.includes(Math.max(Math.abs(i), Math.abs(j))))
      }
    }
  }
  const [near, far] = [3, size - 4]
  for (const [row, column] of [
    [near, near],
    [near, far],
    [far, near],
  ] as const) {
    square(row, column, 4, [2, 4])
  }
  const centres = alignmentCentres(version)
  for (const row of centres) {
    for (const column of centres) if (patterns[row]?.[column] === undefined) square(row, column, 2, [1])
  }
  for (let at = 8; at < size - 8; at++) {
    put(patterns, 6, at, at % 2 === 0)
    put(patterns, at, 6, at % 2 === 0)
  }
  writeFormat(patterns, 0)
  if (version >= 7) writeVersion(patterns, version)
  return patterns
}

function alignmentCentres(version: number): number[] {
  const last = 4 * version + 10
  if (version === 1) return []
  return version < 7 ? [6, last] : [6, (6 + last) / 2, last]
}

/** A number followed by the remainder of its division by a polynomial, which lets a camera correct errors in it. */
function withRemainder(number: number, divisor: number, length: number): number {
  let rest = number << length
  for (let bit = 31 - Math.clz32(rest); bit >= length; bit = 31 - Math.clz32(rest)) rest ^= divisor << (bit - length)
  return (number << length) | rest
}

const isSet = (number: number, bit: number): boolean => ((number >> bit) & 1) === 1

/**
 * Writes the level of correction and the mask, twice: around the upper left corner, and split between the other two.
 */
function writeFormat(modules: Patterns, mask: number): void {
  const size = modules.length
  const format = withRemainder((0b01 << 3) | mask, 0x537, 10) ^ 0x5412
  for (let bit = 0; bit < 15; bit++) {
    const isDark = isSet(format, bit)
    // The timing pattern (row and column 6) crosses this place, and is skipped.
    const inCorner = bit < 8 ? bit + Number(bit > 5) : 14 - bit + Number(bit < 9)
    if (bit < 8) {
      put(modules, inCorner, 8, isDark)
      put(modules, 8, size - 1 - bit, isDark)
    } else {
      put(modules, 8, inCorner, isDark)
      put(modules, size - 15 + bit, 8, isDark)
    }
  }
  put(modules, size - 8, 8, true)
}

function writeVersion(modules: Patterns, version: number): void {
  const bits = withRemainder(version, 0x1f25, 12)
  for (let bit = 0; bit < 18; bit++) {
    const [along, across] = [Math.floor(bit / 3), modules.length - 11 + (bit % 3)]
    put(modules, along, across, isSet(bits, bit))
    put(modules, across, along, isSet(bits, bit))
  }
}

/**
 * Places the bits in pairs of columns, starting from the lower right corner, alternately upwards and downwards. What is
 * left over stays light.
 */
function placeData(patterns: Patterns, codewords: number[]): Modules {
  const size = patterns.length
  const data: Modules = patterns.map((row) => row.map(() => false))
  let at = 0
  let isUpward = true
  for (let right = size - 1; right > 0; right -= 2) {
    if (right === 6) right = 5
    for (let step = 0; step < size; step++) {
      const row = isUpward ? size - 1 - step : step
      for (const column of [right, right - 1]) {
        if (patterns[row]?.[column] !== undefined) continue
        put(data, row, column, isSet(codewords[at >> 3] ?? 0, 7 - (at & 7)))
        at += 1
      }
    }
    isUpward = !isUpward
  }
  return data
}

/** Each mask tells which modules of the data are inverted. */
const MASKS: ((i: number, j: number) => boolean)[] = [
  (i, j) => (i + j) % 2 === 0,
  (i) => i % 2 === 0,
  (_, j) => j % 3 === 0,
  (i, j) => (i + j) % 3 === 0,
  (i, j) => (Math.floor(i / 2) + Math.floor(j / 3)) % 2 === 0,
  (i, j) => ((i * j) % 2) + ((i * j) % 3) === 0,
  (i, j) => (((i * j) % 2) + ((i * j) % 3)) % 2 === 0,
  (i, j) => (((i + j) % 2) + ((i * j) % 3)) % 2 === 0,
]

/**
 * How hard a code is to read. Long runs, blocks of one colour, patterns that look like a corner, and too much of one
 * colour count against it.
 */
function penaltyOf(modules: Modules): number {
  const size = modules.length
  const rows = modules.map((row) => row.map(Number).join(''))
  const columns = modules.map((_, j) => rows.map((row) => row[j]).join(''))
  let penalty = 0
  for (const line of [...rows, ...columns]) {
    for (const [run] of line.matchAll(/0{5,}|1{5,}/g)) penalty += run.length - 2
    penalty += 40 * [...line.matchAll(/(?=1011101)(?:(?<=0000)|(?=.{7}0000))/g)].length
  }
  for (const [i, row] of rows.entries()) {
    for (let j = 1; j < size; j++) {
      const square = `${row.slice(j - 1, j + 1)}${rows[i + 1]?.slice(j - 1, j + 1)}`
      if (square === '0000' || square === '1111') penalty += 3
    }
  }
  const darkPercent = (100 * rows.join('').replaceAll('0', '').length) / size ** 2
  return penalty + 10 * Math.floor(Math.abs(darkPercent - 50) / 5)
}

interface Look {
  /** The width of a module in pixels. */
  scale?: number
  /** The width of the white border, in modules. */
  quiet?: number
}

/** Draws a text as a QR code in SVG. It is a single path, since thousands of elements would slow the window down. */
export function toSvg(text: string, { scale = 6, quiet = 4 }: Look = {}): string {
  const modules = encode(text)
  const side = (modules.length + 2 * quiet) * scale
  const squares = modules.flatMap((row, i) =>
    row.map((isDark, j) => {
      return isDark ? `M${(j + quiet) * scale},${(i + quiet) * scale}h${scale}v${scale}h-${scale}z` : ''
    }),
  )
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${side}" height="${side}" viewBox="0 0 ${side} ${side}" role="img" aria-label="Pairing code"><rect width="${side}" height="${side}" fill="#fff"/><path d="${squares.join('')}" fill="#000"/></svg>`
}
