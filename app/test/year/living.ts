/** Goes through the bakery's days one by one. */
import { type Bakery, daysAfter, MONTH_ENDS } from './bakery'
import { bake } from './baking'
import { fetchFeeds, useCards } from './banking'
import { bringIn } from './bringing-in'
import { buy, printCheques } from './buying'
import { quote } from './catering'
import { postWhatRecurs } from './closing'
import { goToTheBank, sell } from './selling'
import { payWages, work } from './working'

export async function liveThroughMonth(bakery: Bakery, monthEnd: string): Promise<void> {
  for (let day = `${monthEnd.slice(0, 8)}01`; day <= monthEnd; day = daysAfter(day, 1)) await liveThrough(bakery, day)
}

async function liveThrough(bakery: Bakery, day: string): Promise<void> {
  for (const part of [postWhatRecurs, bake, sell, quote, buy, work, useCards]) await part(bakery, day)
  await bakery.keepDiary(day)
  await goToTheBank(bakery, day)
  const isMonthEnd = MONTH_ENDS.includes(day)
  if (isMonthEnd || day.endsWith('-15')) await payWages(bakery, day)
  const isFriday = new Date(day).getUTCDay() === 5
  if (isMonthEnd || isFriday) for (const part of [printCheques, fetchFeeds]) await part(bakery, day)
  if (isMonthEnd) await bringIn(bakery, day)
}
