// `npm start`: prepares the computer, builds the program if needed, and opens it.
import { build } from './build.js'
import { ensureDisplay, hasDisplay } from './display.js'
import { whenLeftAlone } from './parent.js'
import { setUp } from './setup.js'

await setUp()
if (!hasDisplay()) console.log('This computer has no display, so the window opens on a virtual one.')
await Promise.all([build(), ensureDisplay()])

/** @type {typeof import('../src/main')} */
const { start } = await import(new URL('../dist/main.js', import.meta.url).href)
const program = start()
// On the first signal the program closes the books and ends. A second one ends it at once.
const quit = async () => (await program).quit()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, quit)
whenLeftAlone(quit)
try {
  const { ended } = await program
  // Tells a parent process that the window is ready.
  process.send?.('open')
  // What fails outside of every call, such as in a connection to some server, must not take the window away: each
  // change to the books is done as a whole or not at all, so the program can go on.
  process.on('uncaughtException', (failure) => console.error(failure))
  await ended
} catch (failure) {
  // An expected refusal is shown as a sentence. Only other errors show where they happened.
  console.error(failure instanceof Error && failure.name === 'Error' ? failure.message : failure)
  process.exit(1)
}
