// `npm start`: makes the computer ready, builds what has changed, and opens the program.
import { build } from './build.js'
import { ensureDisplay, hasDisplay } from './display.js'
import { setUp } from './setup.js'

setUp()
if (!hasDisplay()) console.log('This computer has no display, so the window opens on a virtual one.')
await Promise.all([build(), ensureDisplay()])

/** @type {typeof import('../src/main')} */
const program = await import(new URL('../dist/main.js', import.meta.url).href)
await program.start()
