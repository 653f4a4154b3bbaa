import read from 'jsqr'
import { expect, test } from 'vitest'
import { encode, toSvg } from '../../src/core/phones/qr'
import { payload, versionFor } from '../../src/core/phones/qr-codewords'

/** Draws the code as a picture, and reads that with another program's reader. */
function readBack(text: string): string | undefined {
  const modules = encode(text)
  const side = (modules.length + 8) * 4
  const picture = new Uint8ClampedArray(side * side * 4).fill(255)
  for (let y = 0; y < side; y++) {
    for (let x = 0; x < side; x++) {
      if (modules[Math.floor(y / 4) - 4]?.[Math.floor(x / 4) - 4]) {
        picture.fill(0, (y * side + x) * 4, (y * side + x) * 4 + 3)
      }
    }
  }
  const found = read(picture, side, side, { inversionAttempts: 'dontInvert' })
  return found ? Buffer.from(found.binaryData).toString() : undefined
}

const any = (length: number) => Array.from({ length }, (_, at) => String.fromCharCode(33 + ((at * 7) % 90))).join('')

// The longest text that fits each version of the code, since every version divides its data in another way.
test.each<[number, string]>([
  ...[17, 32, 53, 78, 106, 134, 154, 192, 230, 271, 321, 367, 425].map(
    (length, at) => [at + 1, any(length)] as [number, string],
  ),
  [1, ''],
  [1, 'Café ☕'],
  [2, any(18)],
  [10, any(231)],
])('a reader reads version %i', (version, text) => {
  expect(payload(text).version).toBe(version)
  expect(readBack(text)).toBe(text)
})

test('a text that is too long is refused', () => {
  expect(() => versionFor(426)).toThrow('426 bytes is more than this encoder will carry (425 maximum).')
})

test('the picture is one path on white', () => {
  const svg = toSvg(any(150), { scale: 5, quiet: 4 })
  expect(svg).toContain('width="265" height="265" viewBox="0 0 265 265" role="img" aria-label="Pairing code"')
  expect(svg.match(/<path/g)).toHaveLength(1)
  // The first black square comes after the white margin.
  expect(svg).toContain('d="M20,20h5v5h-5z')
})
