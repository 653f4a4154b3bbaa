/** Orders texts in the lists that the program sorts itself: the same on every machine, whatever its language. */
export const compareText = new Intl.Collator('en').compare
