import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect } from 'vitest'
import { onlineStore } from '../backups/online-store'
import { openProgram, test } from './program'

const WRITTEN_DOWN = 'I have written the passphrase down somewhere that is not this computer.'

test('books whose computer is lost come back from a sealed copy and the paper', async ({ program }) => {
  const { click, fill, press, sees, ask, answers, opened, home, frame } = program
  const folder = (name: string) => {
    mkdirSync(join(home, name), { recursive: true })
    return join(home, name)
  }
  await program.createCompany()
  await ask('entries:post', {
    date: '2026-03-31',
    memo: 'Rent of the lost computer',
    lines: [
      { code: '6600', debit: 100 },
      { code: '1000', credit: 100 },
    ],
  })
  await click('Harbour Bakery')
  await click('Back up now')
  await sees('Backed up. 1 entries, verified. Nothing left this computer.')

  await click('Nothing is backed up off this computer')
  answers.folder = folder('Stick')
  await click('Choose a folder')
  await sees('Copies will go to')
  await click('Encrypt copies')
  await click('Use this passphrase')
  await sees('Tick the box first.')
  const key = await frame.$eval('.to-copy code', ({ textContent }) => textContent ?? '')
  await click(WRITTEN_DOWN)
  await click('Use this passphrase')
  await sees('Print this and put it away')
  answers.folder = folder('Drawer')
  await click('Save a sheet to print')
  await sees('Saved. Print it and put the paper somewhere else.')
  expect(opened).toEqual([join(home, 'Drawer', 'Backup passphrase for Harbour Bakery.pdf')])

  // On a computer with a keyring the program would remember the passphrase, and not ask for it.
  await ask('backup:key:forget')
  await click('Back up now')
  await fill('Passphrase', `${key.slice(0, -1)}${key.endsWith('7') ? 8 : 7}`)
  await press('Enter')
  await sees("That is not this company's backup passphrase.")
  await fill('Passphrase', key)
  await click('Continue')
  await sees('1 entries, verified, and an encrypted copy went to')
  const copies = join(home, 'Stick', 'Orvane Viziv', 'Harbour Bakery', 'backups')
  const [copy = ''] = readdirSync(copies)

  const store = onlineStore()
  program.internet.fetch = store.fetch
  await press('Escape')
  await click('Change where')
  await click('Cloud')
  await fill('Service address', 'https://store.example')
  await click('Send a copy to the cloud when I back up')
  await click('Save')
  await sees('this page is the only way to those copies')
  await click('Not now')
  await ask('cloud:send', { secret: key })
  const { companyId } = await ask('cloud:status')

  const elsewhere = mkdtempSync(join(tmpdir(), 'new-computer-'))
  const other = await openProgram(elsewhere)
  other.answers.files = [join(copies, copy)]
  await other.click('Restore a backup')
  await other.fill('Passphrase', key.toLowerCase().replaceAll('-', ' '))
  await other.click('Continue')
  await other.sees('These are the books of Harbour Bakery')
  await other.sees('Restored 1 entry into')
  await other.click('Open it')
  await other.click('Journal')
  await other.sees('Rent of the lost computer')
  await other.quit()

  const another = await openProgram(mkdtempSync(join(elsewhere, 'another-')))
  another.internet.fetch = store.fetch
  await another.click('Restore from the backup service')
  await another.fill('Service address', 'https://store.example')
  await another.fill('Company id', 'co-mistyped')
  await another.click('Find the backups')
  await another.sees('The service has no backups under that id.')
  await another.fill('Company id', companyId ?? '')
  await another.click('Find the backups')
  await another.click('Restore')
  another.answers.folder = mkdtempSync(join(elsewhere, 'restored-'))
  await another.fill('Passphrase', key)
  await another.click('Continue')
  await another.sees('These are the books of Harbour Bakery')
  await another.quit()
  rmSync(elsewhere, { recursive: true, force: true })
})
