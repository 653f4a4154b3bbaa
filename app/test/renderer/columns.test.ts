import { expect, test } from 'vitest'
import { widthsOf } from '../../src/renderer/frame/lists/columns'

const COLUMNS = new Map([
  [{ head: 'Number', class: 'mono' }, 80],
  [{ head: 'Customer' }, 400],
  [{ head: 'Issued', class: 'mono', isSpare: true }, 100],
  [{ head: 'Due', class: 'mono' }, 100],
  [{ head: 'Total', class: 'n' }, 90],
])

test.each([
  ['has room to spare', 970, { Number: 80, Customer: 600, Issued: 100, Due: 100, Total: 90 }],
  ['cuts a name first', 570, { Number: 80, Customer: 200, Issued: 100, Due: 100, Total: 90 }],
  ['does without what is spare', 450, { Number: 80, Customer: 180, Due: 100, Total: 90 }],
  ['does without a date before the name suffers', 400, { Number: 80, Customer: 230, Total: 90 }],
  ['cuts the name once nothing more can go', 300, { Number: 80, Customer: 130, Total: 90 }],
  ['is wider than its room when the name would be of no use', 250, { Number: 80, Customer: 110, Total: 90 }],
])('a list %s', (_, room, widths) => {
  const given = [...widthsOf(COLUMNS, room)].map(([{ head }, width]) => [head, width])
  expect(Object.fromEntries(given)).toEqual(widths)
})
