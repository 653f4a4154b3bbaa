import { expect, test } from 'vitest'
import { comboField } from '../../src/renderer/combo'

test('what has the typed words at the beginning of its own comes before what only contains them', () => {
  const names = ['1016 Rory Smith', '1027 Rory Moore', '1031 Emory Malt']
  const field = comboField(
    'Who',
    names.map((words) => ({ value: words, words })),
  )
  expect(field.matches('rory m').map(({ words }) => words)).toEqual([names[1], names[0]])
  expect(field.matches('ory m')[0]?.words).toBe(names[0])
  expect(field.matches('1016')[0]?.words).toBe(names[0])
})
