import { expect } from 'vitest'
import { today } from '../../src/core/dates'
import { type Program, test } from './program'
import { quiet } from './quiet'

/** Every form that edits an existing record, as the words to click on the way to it. */
const FORMS: string[][] = [
  ['Harbour Bakery', 'Name and address'],
  ['Chart of accounts', 'Classes', 'rename'],
  ['Chart of accounts', 'Cash in Bank', 'What it is for'],
  ['Payroll', 'Employer rates'],
  ['Payroll', 'Change rate'],
  ['Payroll', '2026-03-10', 'Maya'],
  ['Payroll', 'Open', 'Change the pay date'],
  ['Time', 'Roofing'],
  ['Estimates', 'Ann', 'Edit'],
  ['Estimates', 'Ann', 'Bill in stages', 'Edit the schedule'],
  ['Stock', 'Assemblies', 'A table', 'Change it'],
  ['Stock', 'A leg', 'bought'],
]

test('every form that edits takes whatever is changed in it, while nobody else changes anything', async ({
  program,
}) => {
  const { click, frame, press } = program
  await fillBooks(program)
  const refused: string[] = []
  for (const way of FORMS) {
    for (const words of way) await click(words)
    await frame.waitForSelector('.sheet.form:not([hidden])')
    const changed = await frame.evaluate(changeAll)
    expect(changed, way.join(', ')).toBeGreaterThan(0)
    await frame.$eval('.sheet.form:not([hidden]) .btn.primary', (save) => (save as HTMLElement).click())
    await frame.waitForFunction(() => !document.querySelector('.sheet[aria-busy=true]:not([hidden])'))
    await frame.evaluate(quiet)
    const left = await frame.$('.sheet.form:not([hidden])')
    if (left) refused.push(`${way.join(', ')}: ${await left.$eval('.refusal', ({ textContent }) => textContent)}`)
    while (await frame.$('.sheet')) {
      await press('Escape')
      await frame.evaluate(() => document.querySelector<HTMLElement>('.question .btn.danger')?.click())
    }
  }
  expect(refused).toEqual([])
}, 300_000)

test('lines that somebody else has saved meanwhile are shown as they are now', async ({ program }) => {
  const { click, fill, sees, ask } = program
  await fillBooks(program)
  for (const words of ['Estimates', 'Ann', 'Bill in stages', 'Edit the schedule']) await click(words)
  const stage = { name: 'Deposit', basis: 'amount' as const, amount: 2500, dueNote: 'on signing' }
  await ask('progress:setStages', { estimateId: 1, stages: [stage] })
  await fill('Stage', 'First part')
  await click('Save the schedule')
  await sees('Deposit, 25.00, amt, on signing')
  await click('Save the schedule')
  await sees('Schedule saved.')

  while (await program.frame.$('.sheet')) await program.press('Escape')
  for (const words of ['Stock', 'Assemblies', 'A table', 'Change it']) await click(words)
  await ask('asm:define', { itemCode: 'TABLE', components: [{ itemCode: 'LEG', qty: 3000 }] })
  await fill('Description', 'Oak leg')
  await click('Save the recipe')
  await sees('LEG A leg, A leg, 3')
})

async function fillBooks({ createCompany, ask }: Program): Promise<void> {
  await createCompany()
  const customerId = await ask('customers:create', { name: 'Ann' })
  const workerId = await ask('workers:create', { name: 'Maya', rate: 2000 })
  await ask('time:log', { workerId, date: today(), hours: 1000, description: 'Roofing' })
  const run = { periodStart: '2026-03-02', periodEnd: '2026-03-08', payDate: '2026-03-10' }
  await ask('payrun:addLine', { runId: await ask('payrun:create', run), workerId, weeks: [{ hours: 40_000 }] })
  await ask('classes:create', { code: 'EAST', name: 'East' })
  await ask('loc:create', { code: 'YARD', name: 'The yard' })
  const lines = [{ description: 'Slab', unitPrice: 10_000, revenueAccountCode: '4000' }]
  const estimateId = await ask('estimates:create', { customerId, estimateDate: today(), validDays: 30, lines })
  await ask('progress:setStages', { estimateId, stages: [{ name: 'Deposit', percentBp: 3000 }] })
  for (const [code, name] of [
    ['TABLE', 'A table'],
    ['LEG', 'A leg'],
  ] as const) {
    await ask('items:create', { code, name, revenueAccountCode: '4000' })
    await ask('stock:track', { itemCode: code })
  }
  await ask('asm:define', { itemCode: 'TABLE', components: [{ itemCode: 'LEG', qty: 4000 }] })
  const vendorId = await ask('vendors:create', { name: 'Mill' })
  const bought = [{ itemCode: 'LEG', qty: 10_000, amount: 2000 }]
  await ask('bills:enter', { id: await ask('bills:create', { vendorId, billDate: today(), lines: bought }) })
}

/** Runs in the page. Changes every field of the open form, and returns their number. */
function changeAll(): number {
  const fields = [
    ...document.querySelectorAll<HTMLInputElement | HTMLSelectElement>(
      '.sheet.form:not([hidden]) :is(input:not([role=combobox], [type=password]), select, textarea)',
    ),
  ].filter((field) => field.checkVisibility() && !field.disabled)
  for (const field of fields) {
    const kind = field.closest('.field')?.className ?? ''
    if (field instanceof HTMLSelectElement) field.selectedIndex = (field.selectedIndex + 1) % field.options.length
    else if (field.type === 'checkbox') field.checked = !field.checked
    else if (/date/.test(kind)) field.value = '2026-03-03'
    else if (/figure|amount/.test(kind)) field.value = '7'
    else
      field.value =
        kind.includes('email') || field.labels?.[0]?.innerText.startsWith('Email') ? 'a@b.example' : `${field.value} B`
    for (const change of ['input', 'change']) field.dispatchEvent(new Event(change, { bubbles: true }))
  }
  return fields.length
}
