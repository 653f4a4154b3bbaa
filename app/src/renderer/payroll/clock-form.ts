/** The dialog that starts somebody's clock. */
import { api, confirmBox, form, html, note, read, textField } from '../frame'
import { jobField, openJobs, workerField } from './choices'
import { timeOfDay } from './labels'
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

/** A clock that runs already would begin anew, and its time be lost. */
async function mayStartAnew(workerId: number): Promise<void> {
  const running = await api('timer:running', { workerId })
  if (!running) return
  const since = timeOfDay(running.started_at)
  const question = `That clock has been running since ${since}. Started again, it begins from now and that time is lost.`
  if (await confirmBox(question, { yes: 'Start it again', danger: true })) return
  throw new Error(`The clock that was started at ${since} runs on.`)
}
