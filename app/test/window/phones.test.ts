import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import read from 'jsqr'
import { expect } from 'vitest'
import { openLoopback } from '../loopback'
import { SERVICE } from '../makers-service'
import { inboxRoutes } from '../phones/inbox'
import { type Program, test } from './program'

/** The address in the QR code on the screen. */
async function scan({ frame }: Program): Promise<string> {
  const { side, pixels } = await frame.$eval('.pairing img', async (image) => {
    await image.decode()
    const canvas = new OffscreenCanvas(image.width, image.height)
    const context = canvas.getContext('2d') as OffscreenCanvasRenderingContext2D
    context.drawImage(image, 0, 0)
    return { side: image.width, pixels: [...context.getImageData(0, 0, image.width, image.height).data] }
  })
  return read(new Uint8ClampedArray(pixels), side, side)?.data ?? ''
}

test('a phone is paired by a square, and its receipt finds its row and goes into the books with it', async ({
  program,
}) => {
  const { click, fill, press, sees, rows, ask, internet, answers, home, opened } = program
  const inbox = inboxRoutes()
  const service = await openLoopback(SERVICE, inbox.routes)
  internet.fetch = service.fetch
  await program.createCompany()
  await click('Bank and card')
  await click('Receipt capture')
  await sees('No service address is set, so a phone has nothing to upload to.')
  await press('Escape')
  await ask('cloud:settings', { endpoint: SERVICE })
  await click('Receipt capture')
  await click('Pair a phone')
  await program.page.keyboard.type('Van')
  await press('Enter')
  await sees('This is shown once.')
  const address = await scan(program)
  await inbox.send(address, { photo: Buffer.from('photo').toString('base64'), takenAt: '2026-10-14', memo: 'diesel' })
  await press('Escape')

  writeFileSync(
    join(home, 'card.csv'),
    'Date,Description,Amount\n2026-10-15,SHELL 4417,-54.20\n2026-10-16,Lunch,-54.20\n',
  )
  answers.files = [join(home, 'card.csv')]
  await click('Import a statement')
  await click('Import')
  await sees('2 rows waiting for review.')
  await click('Receipt capture')
  await program.hides('This is shown once.')
  await click('Bring in 1')
  await sees('1 receipt filed.')
  await click('diesel, photographed on Van')
  await expect.poll(() => opened).toEqual([expect.stringMatching(/receipt\.jpg$/)])
  await fill('Amount', '54.20')
  await click('Find it')
  await sees('The amount is exactly the same, 1 day earlier.')
  await click('That one')
  await program.hides('Receipts waiting to be matched')
  await click('Remove')
  await click('Remove', 1)
  await sees('No phone is paired to these books yet.')
  await press('Escape')

  // The receipt was matched to the wrong row. Taken off, it can be matched again without typing its amount.
  await sees('with a receipt')
  await click('Take it off')
  await click('Receipt capture')
  await click('Find it')
  await click('That one')
  await program.hides('Receipts waiting to be matched')
  await press('Escape')

  await fill('Account', '6950')
  await click('Post')
  await sees('Posted.')
  await click('Journal')
  await click('SHELL 4417')
  await expect.poll(() => rows('Documents')).toEqual([['receipt.jpg', 'receipt', 'Take off']])
  service.close()
})
