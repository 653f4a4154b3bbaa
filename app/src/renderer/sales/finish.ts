import { finishOn } from '../frame'

/** Ends a dialog of selling on the invoices, with a word on what was done. */
export const finish = (words: string): void => finishOn('invoices', words)
