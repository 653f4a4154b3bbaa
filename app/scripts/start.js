// `npm start`: makes the computer ready, builds what has changed, and opens the program.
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
// Told to end, the program closes the books first; told twice, it ends at once.
const quit = async () => (await program).quit()
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, quit)
whenLeftAlone(quit)
try {
  const { ended } = await program
  // Tells whoever started it, if it is another program, that the window can be used.
  process.send?.('open')
  await ended
} catch (failure) {
  // A refusal is told in its own sentence; only a fault shows where it happened.
  console.error(failure instanceof Error && failure.name === 'Error' ? failure.message : failure)
  process.exit(1)
}
