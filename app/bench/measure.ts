/** Measures how long things take, each beside the bare work that it cannot be faster than. */

type Work = () => unknown

export interface Task {
  what: string
  work: Work
  bound?: { what: string; work: Work }
  /** So many times its bound, or so many milliseconds more than it. Without a bound: so many milliseconds. */
  atMost: { times: number } | { ms: number }
}

export interface Figure extends Pick<Task, 'what' | 'atMost'> {
  ms: number
  bound?: { what: string; ms: number }
}

/** The middle of several times. A task and its bound take turns: what else slows the computer down slows both alike. */
export async function measure({ what, work, bound, atMost }: Task, turns = 15): Promise<Figure> {
  const times: number[] = []
  const boundTimes: number[] = []
  for (let turn = 0; turn < turns; turn++) {
    times.push(await timeOf(work))
    if (bound) boundTimes.push(await timeOf(bound.work))
  }
  return { what, atMost, ms: median(times), bound: bound && { what: bound.what, ms: median(boundTimes) } }
}

export async function timeOf(work: Work): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

export const median = (numbers: number[]): number =>
  numbers.toSorted((one, other) => one - other)[Math.floor(numbers.length / 2)] ?? Number.NaN

/** Prints a figure as soon as it is there, so that nobody waits in the dark. */
export function print({ what, ms, bound, atMost }: Figure): void {
  const boundMs = bound?.ms ?? 0
  const isTimes = 'times' in atMost
  const allowedMs = isTimes ? atMost.times * boundMs : boundMs + atMost.ms
  line([
    what,
    inMs(ms),
    bound ? inMs(bound.ms) : '',
    isTimes ? (ms / boundMs).toFixed(2) : '',
    isTimes ? `${atMost.times} times` : `${atMost.ms} ms${bound ? ' more' : ''}`,
    ms > allowedMs ? 'OVER' : '',
    bound?.what ?? '',
  ])
}

export const printHeading = (): void => line(['', 'takes', 'bound', 'ratio', 'at most', '', 'the bound'])

const WIDTHS = [-36, 9, 9, 6, 11, 5, 0]

/** Prints columns; those with a width below 0 are flush left. */
function line(columns: string[]): void {
  const padded = columns.map((text, place) => {
    const width = WIDTHS[place] ?? 0
    return width < 0 ? text.padEnd(-width) : text.padStart(width)
  })
  console.log(padded.join('  ').trimEnd())
}

const inMs = (ms: number): string => `${ms.toFixed(ms < 10 ? 2 : 0)} ms`
