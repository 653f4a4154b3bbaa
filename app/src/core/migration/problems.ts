/** What an import says of the rows that it did not take. */

export interface RowProblem {
  /** Where the row stands in its file. */
  line: number
  /** A phrase that follows the place of the row. */
  what: string
}

export interface ImportProblem extends RowProblem {
  file: string
}
