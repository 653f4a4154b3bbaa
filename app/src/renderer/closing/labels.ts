/** The names of the frequencies. */

export const FREQ_LABEL: Record<string, string> = {
  weekly: 'every week',
  fortnightly: 'every two weeks',
  monthly: 'every month',
  quarterly: 'every quarter',
  yearly: 'every year',
}

/** An ordinal number: "1st", "2nd", "11th", "23rd". */
export function ordinal(day: number): string {
  const isTeen = Math.floor((day % 100) / 10) === 1
  return `${day}${(!isTeen && ['', 'st', 'nd', 'rd'][day % 10]) || 'th'}`
}
