import { expect } from 'vitest'
import { test } from './program'

test('an owner shares the books, and each person meets what their role allows', async ({ program }) => {
  const { click, fill, press, sees, hides, rows, page, frame } = program
  const signIn = async (username: string, password: string) => {
    await fill('Username', username)
    await fill('Password', password)
    await click('Sign in')
  }

  await program.createCompany()
  await click('Harbour Bakery')
  await click('People')
  await fill('Username', 'maya')
  await fill('Your name', 'Maya Lind')
  await fill('Password', 'harbour-1')
  await fill('Password again', 'harbour-l')
  await click('Add me')
  await sees('The password is not the same both times. Type it again.')
  await fill('Password again', 'harbour-1')
  await click('Add me')

  await sees('These books are shared. Sign in to open them.')
  await signIn('maya', 'harbour-9')
  await sees('That username and password do not match.')
  await signIn('maya', 'harbour-1')
  await sees('Signed in as Maya Lind.')

  await program.ask('users:create', { username: 'ida', display: 'Ida Holm', password: 'harbour-4', role: 'sales' })
  await click('Harbour Bakery')
  await click('People')
  await click('Add somebody')
  await fill('Username', 'ben')
  await fill('Their name', 'Ben Okafor')
  await fill('Password', 'short')
  await click('Add')
  await sees('A password needs at least 8 characters.')
  await fill('Password', 'harbour-2')
  await click('Add')
  await sees('Added. They sign in on their own machine with that username and password.')
  await expect
    .poll(() => rows('People'))
    .toEqual([
      ['Ben Okafor\nben', 'Bookkeeper', '', 'Password Role Switch off'],
      ['Ida Holm\nida', 'Sales', '', 'Password Role Switch off'],
      ['Maya Lind\nmaya', 'Owner', 'yes', 'Password Hand over'],
    ])
  await click('Password', 2)
  await fill('Password', 'harbour-3')
  await fill('Password again', 'harbour-3')
  await click('Change it')
  await signIn('maya', 'harbour-3')
  await sees('Signed in as Maya Lind.')
  await program.ask('users:create', { username: 'eva', display: 'Eva Berg', password: 'harbour-5', role: 'readonly' })
  await press('Escape')

  await click('Sign out')
  await press('Escape')
  await press('Control+K')
  await page.keyboard.type('journal', { delay: 50 })
  expect(await frame.$eval('#palQ', (box) => (box as HTMLInputElement).value)).toBe('journal')
  await press('Enter')
  await signIn('ben', 'harbour-2')
  await sees('Signed in as Ben Okafor.')
  await click('Harbour Bakery')
  await sees('Other computers in the office')
  await hides('People')
  await hides('Open the company folder')
  await press('Escape')

  // A person with the role for sales sees only the screens of that role.
  await click('Sign out')
  await signIn('ida', 'harbour-4')
  await sees('Signed in as Ida Holm.')
  await sees('The books balance.')
  await hides('Journal')
  await hides('does not do that')
  await press('Control+R')
  await sees('Your role in these books does not do that.')

  // A person who may only read sees no buttons that change anything.
  await click('Sign out')
  await signIn('eva', 'harbour-5')
  await sees('Signed in as Eva Berg.')
  await click('Invoices')
  await sees('Items')
  await hides('New invoice')
  await press('Control+I')
  await sees('Your role in these books does not do that.')

  // The owner makes somebody else the owner, and becomes a bookkeeper.
  await click('Sign out')
  await signIn('maya', 'harbour-3')
  await click('Harbour Bakery')
  await click('People')
  await click('Hand over')
  await fill('To', 'Eva Berg')
  await click('Hand them over')
  await sees('Handed over. You are a bookkeeper now.')
  await click('Harbour Bakery')
  await sees('Other computers in the office')
  await hides('People')
})
