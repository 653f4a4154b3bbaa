/** Drives a company through thousands of random days, and holds every sub-ledger against its account as it goes. */
import { expect, test } from 'vitest'
import { newBooks } from '../books'
import { booksAsTheyStand, calendar, chance, EARNED, furnish, happenings } from '../random-days'
import { disagreements } from '../sub-ledgers'

test.each([1, 2, 3])(
  'every sub-ledger ties back to its account through the random days of company %i',
  (seed) => {
    const db = newBooks()
    furnish(db)
    const by = chance(seed)
    const happened = new Set<string>()

    for (let turn = 1; turn <= 1500; turn++) {
      const name = by.pick(calendar)
      const before = booksAsTheyStand(db)
      try {
        happenings[name]?.happen(db, by)
        happened.add(name)
      } catch (error) {
        if (!EARNED.test(String(error))) throw error
        expect(booksAsTheyStand(db), `after the refusal "${error}"`).toEqual(before)
      }
      if (turn % 15 === 0) expect(disagreements(db, by.day()), `turn ${turn}, after ${name}`).toEqual([])
    }
    expect([...happened].sort()).toEqual(Object.keys(happenings).sort())
  },
  60_000,
)
