/** Problems with rows that an import could not use. */

export interface LineProblem {
  /** The row's line in the file. */
  line: number
  /** What is wrong, as a phrase that follows the line number. */
  what: string
}

export interface ImportProblem extends LineProblem {
  file: string
}
