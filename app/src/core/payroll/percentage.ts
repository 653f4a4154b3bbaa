/**
 * `part` in whole per cent of `whole`; null where that is not above 0. It is computed in floating point, so an exact
 * half may come out either way: 145 of 1000 is 14.
 */
export const percentage = (part: number, whole: number): number | null =>
  whole > 0 ? Math.round((part / whole) * 100) || 0 : null
