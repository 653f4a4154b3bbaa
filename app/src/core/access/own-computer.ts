/** What can be done only at the computer that has the books, and not from one that has joined it. */

const OF_THIS_COMPUTER = [
  // Its own settings, and what is on its own screen.
  /^app:/,
  /^company:(new|open|reveal|allow|isRefused|arrived)$/,
  // Its own AI apps, and the programs that speak with the books on it.
  /^api:(apps|mendApps|connect\w*|addToClaude|serverStart|serverStop)$/,
  // What lets into the business's accounts elsewhere: it would cross the network for all to read.
  /^(mail:password|pay:setKey|card:connectKey)$/,
  // The folders on its disk. Some of these also carry a passphrase, which would cross it as well.
  /^company:backup$/,
  /^accountant:(export|changes|pick|inspect|review|import)$/,
  /^(backup|cloud|drive):(?!.*\b(available|history|status|list)$)/,
]

export const needsThisComputer = (operation: string): boolean => OF_THIS_COMPUTER.some((those) => those.test(operation))
