/** Part of a whole in whole per cent, as a calculator gives it: 145 of 1000 is 14, a hair below its half. Null of nothing. */
export const percentage = (part: number, whole: number): number | null =>
  whole > 0 ? Math.round((part / whole) * 100) || 0 : null
