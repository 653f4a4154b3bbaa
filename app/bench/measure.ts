/** Measures how long things take, each beside the bare work that it cannot be faster than. */

type Work = () => unknown

/** So many times its bound, or so many milliseconds more than it. Without a bound: so many milliseconds. */
export type Limit = { times: number } | { ms: number }

export interface Task {
  what: string
  work: Work
  /** Gets ready for each time. It is not measured. */
  prepare?: Work
  bound?: { what: string; work: Work }
  atMost: Limit
  /** How often it is done, where it takes too long for the usual number. */
  turns?: number
}

export interface Figure extends Pick<Task, 'what' | 'atMost'> {
  ms: number
  bound?: { what: string; ms: number }
}

const TURNS = 9

/**
 * The best of several times: what else the computer does can only add to them. A task and its bound take turns, so that
 * both find as much of the computer.
 */
export async function measure({ what, prepare, work, bound, atMost, turns = TURNS }: Task): Promise<Figure> {
  let [ms, boundMs] = [Infinity, Infinity]
  for (let turn = 0; turn < turns; turn++) {
    await prepare?.()
    ms = Math.min(ms, await timeOf(work))
    if (bound) boundMs = Math.min(boundMs, await timeOf(bound.work))
  }
  return { what, atMost, ms, bound: bound && { what: bound.what, ms: boundMs } }
}

export async function timeOf(work: Work): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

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

/** Begins a part of the list. */
export const printHeading = (part: string): void =>
  line([`\n${part}`, 'takes', 'bound', 'ratio', 'at most', '', 'the bound'])

const WIDTHS = [-46, 9, 9, 6, 12, 5, 0]

/** Prints columns; those with a width below 0 are flush left. */
function line(columns: string[]): void {
  const padded = columns.map((text, place) => {
    const width = WIDTHS[place] ?? 0
    return width < 0 ? text.padEnd(-width) : text.padStart(width)
  })
  console.log(padded.join('  ').trimEnd())
}

const inMs = (ms: number): string => `${ms.toFixed(ms < 10 ? 2 : 0)} ms`
