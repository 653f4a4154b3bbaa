/** Gives each file of window tests a screen of its own, where no other window takes the mouse or covers it. */
import { openDisplay } from '../../scripts/display'

if (process.platform === 'linux') await openDisplay()
