/** The dialogs that start and stop a worker's clock. */
import { momentOf } from '../../core/dates'
import type { RunningClock } from '../../core/payroll/hours/clock'
import { api, confirmBox, done, form, hoursField, html, note, read, textField } from '../frame'
import { jobField, openJobs } from '../jobs/choices'
import { workerField } from './choices'
import { clockStart } from './labels'
import { shownWeek } from './shown-week'

export async function startClock(of: number): Promise<void> {
  const [workers, jobs] = await Promise.all([api('time:workers'), openJobs()])
  const typed = {
    workerId: workerField(workers, of),
    jobId: jobField(jobs),
    description: textField('What you are doing', '', { placeholder: 'Laying slabs' }),
  }
  await form({
    title: 'Start the clock',
    body: html`<div class="row2">${typed.workerId} ${typed.jobId}</div>
      ${typed.description}
      ${note(
        'Stopping it rounds to the nearest minute, not to the nearest tenth of an hour. Rounding up to six-minute blocks is a billing policy and a contentious one; this records what happened and leaves the policy to whoever writes the invoice.',
      )}`,
    yes: 'Start',
    async submit() {
      const clock = read(typed)
      await mayStartAnew(clock.workerId)
      await api('timer:start', clock)
      shownWeek.workerId = clock.workerId
    },
    done: 'Clock running.',
  })
}
startClock.comesTo = 'timer:start' as const

/** If the clock is already running, asks before it is restarted, since that time would be lost. */
async function mayStartAnew(workerId: number): Promise<void> {
  const running = await api('timer:running', { workerId })
  if (!running) return
  const since = clockStart(running.started_at)
  const question = `That clock has been running since ${since}. Started again, it begins from now and that time is lost.`
  if (await confirmBox(question, { yes: 'Start it again', danger: true })) return
  throw new Error(`The clock that was started at ${since} runs on.`)
}

const HOUR_MS = 3_600_000
/**
 * If a clock ran longer than this, somebody forgot to stop it, or a computer had the wrong day: it may even have begun
 * tomorrow. The person is then asked for the real hours.
 */
const DAY_MAX_MS = 20 * HOUR_MS

export async function stopClock(clock: RunningClock): Promise<void> {
  const startedAt = momentOf(clock.started_at) ?? 0
  if (Math.abs(Date.now() - startedAt) > DAY_MAX_MS) return stopForgotten(clock, startedAt)
  const { minutes } = await api('timer:stop', { workerId: clock.worker_id })
  await done(`${minutes} minutes logged.`)
}
stopClock.comesTo = 'timer:stop' as const

async function stopForgotten({ worker_id: workerId, started_at }: RunningClock, startedAt: number): Promise<void> {
  const worked = hoursField('Hours worked', null, { placeholder: '7.5 or 7:30' })
  await form({
    title: 'Stop the clock',
    body: html`${note(
      html`<b>This clock was started at ${clockStart(started_at)}.</b> Type how long the work really took. It is logged on
        the day it began.`,
      'warn',
    )}
      ${worked}`,
    yes: 'Log it',
    submit() {
      const stoppedAt = startedAt + (worked.value / 1000) * HOUR_MS
      return api('timer:stop', { workerId, now: new Date(stoppedAt).toISOString() })
    },
    done: ({ minutes }) => `${minutes} minutes logged.`,
  })
}
