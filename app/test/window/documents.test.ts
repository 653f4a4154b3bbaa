import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { test } from './program'

test('the spending that lacks a receipt is dealt with on the Overview, and its entry shows the receipt', async ({
  program,
}) => {
  const { click, press, sees, rows, ask, answers, opened, home } = program
  await program.createCompany()
  await sees('Nothing to chase.')
  for (const [memo, code, cents] of [
    ['Rent', '6600', 90_000],
    ['Flour', '5000', 8000],
    ['Stamps', '6400', 500],
  ] as const) {
    const lines = [
      { code, debit: cents },
      { code: '1000', credit: cents },
    ]
    await ask('entries:post', { date: '2026-03-31', memo, lines })
  }
  await click('Overview')
  await sees('2 transactions without a receipt')
  await click('Attach file')
  const chased = () => rows('Still needs a receipt').then((rows) => rows.map(([, memo]) => memo))
  await expect.poll(chased).toEqual(['Rent', 'Flour'])

  answers.files = [join(home, 'rent.pdf')]
  writeFileSync(join(home, 'rent.pdf'), 'rent')
  await click('Attach file')
  await sees('Filed 1 document.')
  await sees('50% of what needs one has one')
  await expect.poll(chased).toEqual(['Flour'])
  await click('Paper')
  await press('Enter')
  await sees('Recorded as filed on paper.')
  await sees('Every one that needs a receipt has one')

  await click('Journal')
  await click('Rent')
  await click('rent.pdf')
  await expect.poll(() => opened).toEqual([expect.stringMatching(/Documents.2026.03.[0-9a-f]{8}-rent\.pdf$/)])
  await click('Take off')
  await sees('Nothing attached.')
  await click('Attach receipt')
  await sees('Filed.')
  await expect.poll(() => rows('Documents')).toEqual([['rent.pdf', 'receipt', 'Take off']])
})
