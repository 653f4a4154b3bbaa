import { expect, test } from 'vitest'
import { inBackground } from '../src/core/background'
import { askingAs } from '../src/core/places'

test('whoever has much to be done keeps no colleague waiting, nor does a crowd the person at this computer', async () => {
  const done: string[] = []
  const ask = (name: string) => askingAs(name, () => read(name))
  const read = async (name: string) => {
    await inBackground('readTableText', import.meta.filename)
    done.push(name)
  }
  const many = Array.from({ length: 40 }, () => ask('Ann'))
  await Promise.all([...many, ask('Ben')])
  expect(done.indexOf('Ben')).toBeLessThan(20)
  const crowd = Array.from({ length: 40 }, (_, at) => ask(`Guest ${at}`))
  await Promise.all([...crowd, read('own')])
  expect(done.indexOf('own') - 41).toBeLessThan(20)
})
