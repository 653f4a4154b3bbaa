/** The names of the depreciation methods. */

export const METHOD_LABEL: Record<string, string> = {
  straight_line: 'straight line',
  declining_balance: 'declining balance',
  none: 'not depreciated',
}
