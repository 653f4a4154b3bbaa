// Where the set-up puts a Node of its own, if the computer's is too old. This is plain JavaScript, since the set-up
// needs it before any package is installed.
import { join } from 'node:path'

/** Beside the packages and not among them, since npm empties their folder. A newer version replaces it. */
export const ownNodeIn = (/** @type {string} */ root) =>
  join(root, '.node', process.platform === 'win32' ? 'node.exe' : 'node')
