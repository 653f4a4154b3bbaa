/**
 * The codewords of a QR code (ISO/IEC 18004): the bytes of the text, and those for error correction. It covers only
 * what a code on a screen needs: bytes, the lowest level of correction, and versions 1 to 13.
 */

interface Capacity {
  /** How many codewords the text may fill, with its header. */
  data: number
  blocks: number
  /** The number of correction codewords in each block. */
  correction: number
}

/** By version, from 1. */
const CAPACITIES: Capacity[] = [
  { data: 19, blocks: 1, correction: 7 },
  { data: 34, blocks: 1, correction: 10 },
  { data: 55, blocks: 1, correction: 15 },
  { data: 80, blocks: 1, correction: 20 },
  { data: 108, blocks: 1, correction: 26 },
  { data: 136, blocks: 2, correction: 18 },
  { data: 156, blocks: 2, correction: 20 },
  { data: 194, blocks: 2, correction: 24 },
  { data: 232, blocks: 2, correction: 30 },
  { data: 274, blocks: 4, correction: 18 },
  { data: 324, blocks: 4, correction: 20 },
  { data: 370, blocks: 4, correction: 24 },
  { data: 428, blocks: 4, correction: 26 },
]

/** From version 10 on, the header counts the bytes in 16 bits and not in 8. */
const countBits = (version: number): number => (version < 10 ? 8 : 16)

const BYTES_MAX = 425

/** The smallest version that holds so many bytes. */
export function versionFor(byteCount: number): number {
  const found = CAPACITIES.findIndex(({ data }, at) => Math.ceil((4 + countBits(at + 1)) / 8) + byteCount <= data)
  if (found >= 0) return found + 1
  throw new Error(`${byteCount} bytes is more than this encoder will carry (${BYTES_MAX} maximum).`)
}

/** The codewords of a text, in the order in which they are drawn. */
export function payload(text: string): { version: number; codewords: number[] } {
  const bytes = Buffer.from(text)
  const version = versionFor(bytes.length)
  const { data, blocks, correction } = CAPACITIES[version - 1] as Capacity
  const words = dataWords(bytes, countBits(version), data)

  // Where the codewords cannot be shared out evenly, the last blocks have one more.
  const shorter = Math.floor(data / blocks)
  const longerFrom = blocks - (data % blocks)
  const parts = Array.from({ length: blocks }, (_, block) => {
    const start = block * shorter + Math.max(0, block - longerFrom)
    return words.slice(start, start + shorter + Number(block >= longerFrom))
  })
  const corrections = parts.map((part) => correctionOf(part, correction))
  return { version, codewords: [...interleaved(parts), ...interleaved(corrections)] }
}

/** The codewords of the text with its header, filled up to the full length. */
function dataWords(bytes: Buffer, countLength: number, length: number): number[] {
  const bits = `0100${binary(bytes.length, countLength)}${[...bytes].map((byte) => binary(byte, 8)).join('')}`
  const ended = bits + '0000'.slice(0, length * 8 - bits.length)
  const words = (ended.match(/.{1,8}/g) ?? []).map((word) => Number.parseInt(word.padEnd(8, '0'), 2))
  for (let filler = 0xec; words.length < length; filler ^= 0xec ^ 0x11) words.push(filler)
  return words
}

const binary = (number: number, length: number): string => number.toString(2).padStart(length, '0')

/**
 * Takes the first codeword of every block, then the second, and so on. A smudge then damages only a little of each
 * block.
 */
function interleaved(blocks: number[][]): number[] {
  const longest = Math.max(...blocks.map(({ length }) => length))
  return Array.from({ length: longest }, (_, at) => blocks.flatMap((block) => block.slice(at, at + 1))).flat()
}

// Error correction computes in a finite field of 256 elements, in which products are sums of logarithms.
const POWERS: number[] = []
const LOGARITHMS: number[] = []
for (let exponent = 0, power = 1; exponent < 255; exponent++) {
  POWERS[exponent] = power
  LOGARITHMS[power] = exponent
  power = power < 128 ? power * 2 : (power * 2) ^ 0x11d
}

const product = (one: number, other: number): number =>
  one && other ? (POWERS[((LOGARITHMS[one] ?? 0) + (LOGARITHMS[other] ?? 0)) % 255] ?? 0) : 0

/** The remainder of the data, as a polynomial, divided by (x - 1)(x - 2)(x - 4)… */
function correctionOf(data: number[], length: number): number[] {
  let divisor = [1]
  for (const root of POWERS.slice(0, length)) {
    divisor = [...divisor, 0].map((factor, at) => factor ^ product(divisor[at - 1] ?? 0, root))
  }
  const rest = [...data, ...Array<number>(length).fill(0)]
  for (const at of data.keys()) {
    const lead = rest[at] ?? 0
    for (const [place, factor] of divisor.entries()) rest[at + place] = (rest[at + place] ?? 0) ^ product(factor, lead)
  }
  return rest.slice(data.length)
}
