// The Node that the set-up brings where the computer's own is too old. Plain JavaScript: the set-up asks before any package
// is there.
import { join } from 'node:path'

/** Beside the packages, since npm empties their folder. A newer one takes the same place. */
export const ownNodeIn = (/** @type {string} */ root) =>
  join(root, '.node', process.platform === 'win32' ? 'node.exe' : 'node')
