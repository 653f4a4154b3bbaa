/** Prints what was measured. */
import { groupedBy } from '../../src/core/grouping'
import { VERDICTS, type Verdict } from './judging'
import type { Lived } from './living'
import type { Judged } from './review'

/** How many of 10,000 rows got a verdict. */
export const shareOf = (rows: Judged[], verdict: Verdict): number =>
  Math.round((10_000 * rows.filter((row) => row.verdict === verdict).length) / rows.length)

/**
 * How many of 10,000 rows got each verdict, for each kind of money and each business. And in how many times the books of
 * whoever follows the program end wrong.
 */
export function printResult(lived: Lived[]): void {
  const rows = lived.flatMap((each) => each.rows)
  const line = (name: string, own: Judged[]) => [name, own.length, ...VERDICTS.map((verdict) => shareOf(own, verdict))]
  const kinds = [...groupedBy(rows, ({ kind }) => kind)].sort(([one], [other]) => one.localeCompare(other))
  const businesses = [...groupedBy(lived, ({ business }) => business)]
  print([
    ['Of 10,000 rows', 'seen', ...VERDICTS],
    ...kinds.map(([kind, own]) => line(kind, own)),
    [],
    ...businesses.map(([name, times]) =>
      line(
        name,
        times.flatMap((each) => each.rows),
      ),
    ),
    [],
    line('all', rows),
  ])

  const figures = Object.keys(lived[0]?.errors ?? {})
  const wrong = (times: Lived[], figure: string) => times.filter(({ errors }) => errors[figure]).length
  print([
    [],
    ['Books that end wrong', 'of', ...figures],
    ...businesses.map(([name, times]) => [name, times.length, ...figures.map((figure) => wrong(times, figure))]),
    ['all', lived.length, ...figures.map((figure) => wrong(lived, figure))],
  ])
}

/** The stories of the worst rows with a verdict: the largest of each kind of money in turn, the most frequent kind first. */
export function worstOf(lived: Lived[], verdict: Verdict, count: number): string[] {
  const rows = lived.flatMap(({ business, seed, rows }) =>
    rows.map((row) => ({ ...row, place: `${business}, seed ${seed}` })),
  )
  const wrong = rows.filter((row) => row.verdict === verdict)
  const groups = [...groupedBy(wrong, ({ kind }) => kind).values()]
  groups.sort((one, other) => other.length - one.length)
  for (const group of groups) group.sort((one, other) => Math.abs(other.cents) - Math.abs(one.cents))
  const inTurn = Array.from({ length: count }, (_, turn) => groups.flatMap((group) => group[turn] ?? [])).flat()
  return inTurn.slice(0, count).map(({ kind, place, story }) => story.replace('\n', ` · ${kind} · ${place}\n`))
}

function print(table: (string | number)[][]): void {
  const widthOf = (column: number) => Math.max(...table.map((line) => String(line[column] ?? '').length))
  for (const [name = '', ...cells] of table) {
    const others = cells.map((cell, at) => String(cell).padStart(widthOf(at + 1)))
    console.log([String(name).padEnd(widthOf(0)), ...others].join('  '))
  }
}
