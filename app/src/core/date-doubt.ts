/** What a careful bookkeeper asks about a date that is far from today: often only its year is wrong. */
import { counted } from './counted'
import { daysBetween, today } from './dates'

interface DateDoubt {
  key: 'future_date' | 'long_ago'
  severity: 'medium' | 'low'
  message: string
  detail: string
}

/** The question about a date; null for one that is beyond doubt. */
export function dateDoubt(date: string): DateDoubt | null {
  const ahead = daysBetween(today(), date) ?? 0
  if (ahead > 0) {
    return {
      key: 'future_date',
      severity: ahead > 31 ? 'medium' : 'low',
      message: `This is dated ${counted(ahead, 'day')} in the future.`,
      detail: 'Fine if that is deliberate. It is usually a year typed from memory in January.',
    }
  }
  if (-ahead / 365 <= 1.1) return null
  return {
    key: 'long_ago',
    severity: 'medium',
    message: `This is dated ${date}, more than a year ago.`,
    detail: 'Check the year. A wrong year is the one date mistake that never looks wrong.',
  }
}
