import { beforeEach, expect, test } from 'vitest'
import { connectedDevices, signIn, signOut, sweepSessions, whoIs } from '../../src/core/access/sessions'
import {
  createUser,
  disableUser,
  gate,
  listUsers,
  setPassword,
  setRole,
  transferOwner,
  userById,
} from '../../src/core/access/users'
import { type Books, change, rows } from '../../src/core/ledger/books'
import { newBooks } from '../books'

const MISMATCH = 'That username and password do not match.'

let db: Books
let maya: number
let ben: number

beforeEach(() => {
  db = newBooks()
  maya = createUser(db, { username: 'maya', display: 'Maya Lind', password: 'harbour-1', role: 'readonly' }).id
  ben = createUser(db, { username: ' Ben ', password: 'harbour-2' }).id
})

const tokenOf = async (username: string, password: string, device?: string) =>
  (await signIn(db, { username, password, device })).token

test('the first person owns the books whatever was asked for, and everybody else is a bookkeeper unless told', () => {
  expect(listUsers(db)).toMatchObject([
    { id: ben, username: 'Ben', display: 'Ben', role: 'bookkeeper', disabled: false, last_seen: null },
    { id: maya, username: 'maya', display: 'Maya Lind', role: 'owner' },
  ])
  expect(JSON.stringify([listUsers(db), userById(db, ben)])).not.toContain('scrypt')
})

test.each([
  [{ username: 'x' }, 'A username is 2 to 32 letters, numbers, dots, dashes or underscores.'],
  [{ username: 'x'.repeat(33) }, 'A username is 2 to 32 letters, numbers, dots, dashes or underscores.'],
  [{ username: 'ann lee' }, 'A username is 2 to 32 letters, numbers, dots, dashes or underscores.'],
  [{ password: '1234567' }, 'A password needs at least 8 characters.'],
  [{ role: 'owner' }, 'There is already an owner.'],
  // The invisible character is removed before the role is checked. Otherwise "owner" would be stored after the check.
  [{ role: 'owner\0' }, 'There is already an owner.'],
  [{ username: 'BEN' }, 'There is already somebody with that username.'],
])('a new person with %o is refused', (fields, why) => {
  expect(() => createUser(db, { username: 'ann', password: ' '.repeat(8), ...fields })).toThrow(why)
  expect(listUsers(db)).toHaveLength(2)
})

test('signing in gives a token that the books themselves do not hold', async () => {
  const { token, user } = await signIn(db, { username: ' BEN ', password: 'harbour-2', device: 'x'.repeat(100) })
  expect(token).toMatch(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{44}$/)
  expect(user).toEqual({ id: ben, username: 'Ben', display: 'Ben', role: 'bookkeeper' })
  expect(whoIs(db, token)).toEqual({ ...user, disabled: false })
  expect(userById(db, ben)).not.toHaveProperty('password')
  expect(JSON.stringify(rows(db, 'SELECT * FROM sessions'))).not.toContain(token)
  expect(connectedDevices(db)).toEqual([
    expect.objectContaining({ device: 'x'.repeat(64), username: 'Ben', display: 'Ben' }),
  ])
  expect(JSON.stringify(connectedDevices(db))).not.toMatch(/[\da-f]{32}/)

  signOut(db, token)
  expect(whoIs(db, token)).toBeNull()
})

test('a wrong name and a wrong password are told apart neither by the sentence nor by the wait', async () => {
  // Measures processor time, since the time by the clock also grows when other programs are busy.
  const leastWork = async (username: string) => {
    const works: number[] = []
    for (let times = 0; times < 3; times++) {
      const start = process.cpuUsage()
      await expect(tokenOf(username, 'harbour-3')).rejects.toThrow(MISMATCH)
      const { user, system } = process.cpuUsage(start)
      works.push(user + system)
    }
    return Math.min(...works)
  }
  const [wrongPassword, wrongName] = [await leastWork('ben'), await leastWork('nobody')]
  expect(wrongName).toBeGreaterThan(wrongPassword / 3)
  expect(wrongName).toBeLessThan(wrongPassword * 3)
})

test.each([
  ['a new password', () => setPassword(db, { id: ben, password: 'harbour-9' }), MISMATCH],
  ['switching off', () => disableUser(db, { id: ben }), 'That account has been switched off. Ask the owner.'],
])('%s ends every session of that person, and only theirs', async (_, act, whyNot) => {
  const [bens, mayas] = [await tokenOf('ben', 'harbour-2'), await tokenOf('maya', 'harbour-1')]
  // A sign-in whose password is still being checked when this happens must fail too.
  const late = tokenOf('ben', 'harbour-2')
  act()
  await expect(late).rejects.toThrow(whyNot)
  expect(gate(db, { op: 'accounts:list', token: bens })).toMatchObject({ ok: false, needsSignIn: true })
  expect(gate(db, { op: 'accounts:list', token: mayas })).toMatchObject({ ok: true, user: { id: maya } })
  await expect(tokenOf('ben', 'harbour-2')).rejects.toThrow(whyNot)
})

test('a person who was switched off can be switched on again', async () => {
  disableUser(db, { id: ben, disabled: true })
  expect(listUsers(db).map(({ username }) => username)).toEqual(['maya', 'Ben'])
  disableUser(db, { id: ben, disabled: false })
  expect(whoIs(db, await tokenOf('ben', 'harbour-2'))).toMatchObject({ id: ben, disabled: false })
})

test('there is always exactly one owner', () => {
  const cleo = createUser(db, { username: 'cleo', password: 'harbour-4', role: 'sales' }).id
  disableUser(db, { id: cleo })
  expect(() => transferOwner(db, { toId: cleo })).toThrow('That account is switched off.')
  expect(() => setRole(db, { id: maya, role: 'sales' })).toThrow("The owner's role cannot be changed.")
  for (const role of ['owner', 'own\0er']) {
    expect(() => setRole(db, { id: ben, role })).toThrow('Use transferOwner to move ownership.')
  }
  expect(() => disableUser(db, { id: maya })).toThrow('The owner cannot be switched off.')

  const roles = () => [maya, ben, cleo].map((id) => userById(db, id)?.role)
  expect(roles()).toEqual(['owner', 'bookkeeper', 'sales'])
  transferOwner(db, { toId: ben })
  expect(roles()).toEqual(['bookkeeper', 'owner', 'sales'])
  transferOwner(db, { toId: ben })
  expect(roles()).toEqual(['bookkeeper', 'owner', 'sales'])
})

test('somebody who does not exist cannot be changed', () => {
  for (const act of [
    () => setRole(db, { id: 99, role: 'sales' }),
    () => setPassword(db, { id: 99, password: 'harbour-5' }),
    () => disableUser(db, { id: 99 }),
    () => transferOwner(db, { toId: 99 }),
  ]) {
    expect(act).toThrow('No such person.')
  }
})

test('a new role holds from the next operation on', async () => {
  const token = await tokenOf('ben', 'harbour-2')
  expect(gate(db, { op: 'entries:post', token }).ok).toBe(true)
  setRole(db, { id: ben, role: 'harbour master' })
  expect(gate(db, { op: 'accounts:list', token })).toMatchObject({
    ok: false,
    why: 'This needs chart.read, which harbour master does not have.',
  })
})

test('whoever is signed in reads on while nothing can be written, as on a full disk', async () => {
  const token = await tokenOf('ben', 'harbour-2')
  change(db, "UPDATE sessions SET last_seen = '2026-01-01 08:00:00'")
  db.pragma('query_only = ON')
  expect(gate(db, { op: 'accounts:list', token })).toMatchObject({ ok: true, user: { id: ben } })
})

test('a session that is not used for a while is removed from the list of devices', async () => {
  const age = (device: string, minutes: number) =>
    change(
      db,
      "UPDATE sessions SET last_seen = datetime('now', ?) WHERE device = ?",
      `-${minutes * 60 - 5} seconds`,
      device,
    )
  const used = await tokenOf('ben', 'harbour-2', 'used')
  for (const device of ['recent', 'old']) await tokenOf('ben', 'harbour-2', device)
  age('used', 20)
  age('recent', 14)
  age('old', 16)
  expect(whoIs(db, used)).toMatchObject({ id: ben })
  expect(connectedDevices(db).map(({ device }) => device)).toEqual(['used', 'recent'])
  expect(sweepSessions(db)).toBe(1)
  expect(connectedDevices(db)).toHaveLength(2)
})
