/** Puts what the machine says when something cannot be stored into a sentence for the person at the keyboard. */

const SENTENCES: [codes: RegExp, sentence: string][] = [
  [/^SQLITE_CONSTRAINT_UNIQUE$/, 'There is already one with that number, code or name.'],
  [
    /^(SQLITE_FULL|SQLITE_IOERR_SHMSIZE|ENOSPC|EDQUOT)$/,
    'The disk that holds these books is full, so nothing was changed: free some space on it and try again.',
  ],
  [
    /^SQLITE_(BUSY|LOCKED)/,
    'Another program is using the file of these books, so nothing was changed: close it, or wait a moment, and try again.',
  ],
  [
    /^SQLITE_IOERR/,
    'The disk that holds these books does not answer, so nothing was changed: check that it is connected and try again.',
  ],
]

/** A failure as a person should read it. One that has a sentence of its own keeps it. */
export function inPlainWords(failure: unknown): unknown {
  const code = failure instanceof Error && 'code' in failure ? String(failure.code) : ''
  const [, sentence] = SENTENCES.find(([codes]) => codes.test(code)) ?? []
  return sentence ? new Error(sentence, { cause: failure }) : failure
}
