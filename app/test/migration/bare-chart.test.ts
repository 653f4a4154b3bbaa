/**
 * Imports a company with four accounts. Every room must work with it all the same, and must not post to an account that
 * means something else.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startComputer } from '../main/computer'
import type { Ask } from '../year/bakery'

test('every room makes the accounts that a bare chart lacks, once it needs them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bare-chart-'))
  const computer = startComputer('DESK')
  const ask = computer.ask as Ask
  await computer.choose('company:new', folder)
  const trialBalance = join(folder, 'trial.csv')
  // 2200 and 6450, the usual numbers of sales tax and bad debts, are other accounts here.
  const accounts = ['1020 · Harbour Bank,5000,', '2200 · Van loan,,2000', '3900 · Capital,,3100', '6450 · Rent,100,']
  writeFileSync(trialBalance, ['Account,Debit,Credit', ...accounts].join('\n'))
  await ask('qb:apply', { files: { trialBalance }, cutover: '2025-12-31' })

  const day = '2026-03-02'
  const customerId = await ask('customers:create', { name: 'Ann' })
  const time = { date: day, hours: 2000, customerId, rate: 5000 }
  const workerId = await ask('workers:create', { name: 'Bo', rate: 2000 })
  await ask('workers:create', { name: 'Cy', kind: 'contractor', rate: 3000 })
  await ask('time:log', { workerId, ...time })
  const { invoiceId } = await ask('time:bill', { customerId, issueDate: day, taxRateBp: 825 })
  await ask('invoices:issue', { id: invoiceId })
  const lines = [{ description: 'Lost', unitPrice: 1000 }]
  await ask('credits:create', { customerId, kind: 'writeoff', memoDate: day, reason: 'Gone', lines, issue: true })
  await ask('invoices:payment', { invoiceId, date: day, amount: 2000 })
  await ask('card:link', { processor: 'stripe' })
  const assetId = await ask('assets:create', { name: 'Oven', acquiredDate: day, cost: 50_000, lifeMonths: 10 })
  await ask('assets:dispose', { assetId, date: day, proceeds: 40_000 })
  expect(await ask('payroll:setSettings', { sutaBp: 300 })).toMatchObject({ payFromCode: '1020' })
  const runId = await ask('payrun:create', { periodStart: day, periodEnd: day, payDate: day, remit: 'self' })
  await ask('time:pay', { runId, workerId, from: day, to: day, withheld: 500 })
  await ask('payrun:post', { runId })
  expect(await ask('checks:next', {})).toMatchObject({ bankCode: '1020' })

  const { rows } = await ask('reports:trialBalance', {})
  expect(Object.fromEntries(rows.map(({ code, name, debit, credit }) => [`${code} ${name}`, debit - credit]))).toEqual({
    '1020 Harbour Bank': 538_500,
    '1200 Accounts Receivable': 7825,
    '1500 Equipment': -50_000,
    '2200 Van loan': -200_000,
    '2201 Sales Tax Payable': -825,
    '2300 Payroll Liabilities': -950,
    '3900 Capital': -310_000,
    '4100 Service Income': -10_000,
    '4900 Other Income': 10_000,
    '6450 Rent': 10_000,
    '6451 Bad Debts': 1000,
    '6810 Wages and Salaries': 4000,
    '6820 Employer Payroll Taxes': 450,
  })
  await ask('lock:set', { date: '2026-12-31' })
  expect(await ask('close:year', { year: 2026 })).toMatchObject({ retained: '3901' })
  await computer.shutDown()
  rmSync(folder, { recursive: true })
})
