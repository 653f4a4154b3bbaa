/**
 * A second copy of the program in a process of its own. It joins the books that the first one hosts, posts an entry,
 * and leaves. Its arguments are the folder for its settings and the address to join.
 */
import { openProgram } from './open-program'

const [home = '', address = ''] = process.argv.slice(2)
const { click, fill, press, sees, quit } = await openProgram(home)
await click('Join a computer that is hosting')
await fill('Address of the host', address)
await click('Join')
await fill('Username', 'maya')
await fill('Password', 'harbour-1')
await click('Sign in')
await sees('Signed in as maya.')
await click('Journal')
await sees('Posted at the desk')
await press('Control+J')
await fill('Memo', 'Posted from the laptop')
await fill('Account', 'cash in', 0)
await fill('Debit', '12', 0)
await fill('Account', 'capital', 1)
await fill('Credit', '12', 1)
await click('Post')
await sees('Posted from the laptop')
await click('Harbour Bakery')
await click('Other computers in the office')
await click('Work on my own')
await sees('Back to your own books. Open one to carry on.')
await quit()
