/** Measures how long tasks take, and compares each with a lower bound, such as the bare SQL statement. */

type Work = () => unknown

/**
 * The allowed time: a multiple of the bound, or a number of milliseconds above it. Without a bound, it is just the
 * milliseconds.
 */
export type Limit = { times: number } | { ms: number }

export interface Task {
  what: string
  work: Work
  /** Prepares each run, without being measured. */
  prepare?: Work
  bound?: { what: string; work: Work }
  atMost: Limit
  /** How often to run the task, if the usual number would take too long. */
  turns?: number
  /** How long others may have to wait for it, if that is more than usual. */
  holdsUp?: { ms: number }
}

export interface Figure extends Pick<Task, 'what' | 'atMost' | 'holdsUp'> {
  ms: number
  bound?: { what: string; ms: number }
  /** How long somebody else had to wait meanwhile. */
  othersMs?: number
}

const TURNS = 9

/**
 * The shortest time of several runs, since other work on the computer can only make a run longer. The task and its
 * bound alternate, so that both run under the same conditions.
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

/** Prints a figure as soon as it is measured. */
export function print({ what, ms, bound, atMost, othersMs, holdsUp }: Figure): void {
  const boundMs = bound?.ms ?? 0
  const isTimes = 'times' in atMost
  const allowedMs = isTimes ? atMost.times * boundMs : boundMs + atMost.ms
  const isHeldUp = othersMs !== undefined && holdsUp !== undefined && othersMs > holdsUp.ms
  line([
    what,
    inMs(ms),
    bound ? inMs(bound.ms) : '',
    isTimes ? (ms / boundMs).toFixed(2) : '',
    isTimes ? `${atMost.times} times` : `${atMost.ms} ms${bound ? ' more' : ''}`,
    othersMs === undefined ? '' : inMs(othersMs),
    holdsUp ? inMs(holdsUp.ms) : '',
    ms > allowedMs || isHeldUp ? OVER : '',
    bound?.what ?? '',
  ])
}

/** Marks what is beyond its limit. */
export const OVER = 'OVER'

/** Prints the heading of a part. */
export const printHeading = (part: string): void =>
  line([`\n${part}`, 'takes', 'bound', 'ratio', 'at most', 'others wait', 'at most', '', 'the bound'])

const WIDTHS = [-46, 9, 9, 6, 12, 12, 9, 5, 0]

/** Prints columns. A negative width means aligned to the left. */
function line(columns: string[]): void {
  const padded = columns.map((text, place) => {
    const width = WIDTHS[place] ?? 0
    return width < 0 ? text.padEnd(-width) : text.padStart(width)
  })
  console.log(padded.join('  ').trimEnd())
}

const inMs = (ms: number): string => `${ms.toFixed(ms < 10 ? 2 : 0)} ms`
