// Notices when the process that started this command has ended. If npm is stopped, only its shell ends, and passes no
// signal on.
const startedBy = process.ppid

/** Calls `end` when the npm process that started this command is gone. */
export function whenLeftAlone(/** @type {() => unknown} */ end) {
  if (process.env.npm_command) setInterval(() => process.ppid !== startedBy && end(), 500).unref()
}
