import { expect, test } from 'vitest'
import { later } from '../../src/renderer/frame/live'

test('figures that take long are asked for once for a whole drawing, and again after a change', async () => {
  const answers: ((sum: string) => void)[] = []
  const figures = later(() => new Promise<string>((answer) => answers.push(answer)))
  const drawing = [figures.fetch(), figures.fetch()]
  await Promise.resolve()
  const drawnAgain = figures.fetch()
  answers[0]?.('before the change')
  answers[1]?.('after it')
  expect(await Promise.all(drawing)).toEqual(['before the change', 'before the change'])
  expect(await drawnAgain).toBe('after it')
  expect(answers).toHaveLength(2)
})
