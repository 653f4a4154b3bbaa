import { expect, test } from 'vitest'
import { cashTile, monthEnds } from '../../src/renderer/overview/cash'

test('the Overview claims no cash before that has been summed', () => {
  const ends = monthEnds('2026-12-31')
  expect(cashTile(ends).text).not.toMatch(/0\.00|No change/)
  expect(
    cashTile(
      ends,
      ends.map(() => 0),
    ).text,
  ).toContain('No change this month')
})
