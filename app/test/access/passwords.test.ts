import { expect, test } from 'vitest'
import { checkPassword, hashPassword } from '../../src/core/access/passwords'

const key = (bytes: number) => Buffer.alloc(bytes, 7).toString('base64')

test.each([
  ['scrypt$$$$$'],
  [`scrypt$1$8$1$${key(16)}$${key(32)}`],
  [`scrypt$3.5$8$1$${key(16)}$${key(32)}`],
  [`scrypt$1000$8$1$${key(16)}$${key(32)}`],
  [`scrypt$1073741824$8$1$${key(16)}$${key(32)}`],
  [`scrypt$32768$8$100000$${key(16)}$${key(32)}`],
  [`scrypt$32768$8$1$${key(16)}$`],
  [`scrypt$32768$8$1$$${key(32)}`],
  [`scrypt$32768$8$1$${key(16)}`],
  [''],
])('a damaged hash, %s, matches no password', async (stored) => {
  for (const typed of ['', 'harbour-1']) expect(await checkPassword(typed, stored)).toBe(false)
})

test('a hash made at another cost still checks', async () => {
  const stored = hashPassword('harbour-1', { N: 16384, r: 8, p: 1, keylen: 32 })
  expect([await checkPassword('harbour-1', stored), await checkPassword('Harbour-1', stored)]).toEqual([true, false])
})
