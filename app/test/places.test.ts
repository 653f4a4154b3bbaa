import { expect, test } from 'vitest'
import { inBackground } from '../src/core/background'
import { askingAs, inPlaces } from '../src/core/places'

test('whoever has much to be done on threads keeps no colleague waiting', async () => {
  const done: string[] = []
  const read = async (name: string) => {
    await inBackground('readTableText', import.meta.filename)
    done.push(name)
  }
  const many = Array.from({ length: 40 }, () => askingAs('Ann', () => read('Ann')))
  await Promise.all([...many, askingAs('Ben', () => read('Ben'))])
  expect(done.indexOf('Ben')).toBeLessThan(20)
})

test('the person at this computer waits neither for each of a crowd, nor for what others do without an end', async () => {
  const begun: string[] = []
  const [onOnly, onPlace] = [inPlaces(1), inPlaces(3)]
  const ask = (name: string) => askingAs(name, () => onOnly(async () => begun.push(name)))
  await Promise.all([...['Ann', 'Ben', 'Cay'].map(ask), onOnly(async () => begun.push('own'))])
  expect(begun).toEqual(['Ann', 'own', 'Ben', 'Cay'])

  const endless = () => new Promise<never>(() => {})
  for (const name of ['Ann', 'Ann', 'Ben', 'Ben']) void askingAs(name, () => onPlace(endless))
  expect(await onPlace(async () => 'done')).toBe('done')
})
