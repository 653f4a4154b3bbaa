// Whoever started this command. When npm is told to end, only the shell in which it runs the command does, and that
// passes nothing on.
const startedBy = process.ppid

/** Ends the command when nobody waits for it any more. */
export function whenLeftAlone(/** @type {() => unknown} */ end) {
  if (process.env.npm_command) setInterval(() => process.ppid !== startedBy && end(), 500).unref()
}
