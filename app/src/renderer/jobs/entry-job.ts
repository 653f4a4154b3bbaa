/** The job that the lines of a journal entry are for: told where the entry is seen, and set there. */
import type { EntryView } from '../../core/ledger/journal'
import { api, button, form, html, type Markup, note, opens } from '../frame'
import { jobField } from './choices'
import { jobForm } from './job-form'

/** Asks for the job of an entry: `words` belong to its sheet, `set` to the foot of it. */
export async function jobOf({ id, lines }: EntryView): Promise<{ words: Markup | null; set: Markup }> {
  const jobId = lines.find((line) => line.job_id !== null)?.job_id ?? null
  const job = jobId === null ? null : await api('jobs:get', { id: jobId })
  return {
    words: job && html`<p class="dim">For the job ${job.code} ${job.name}.</p>`,
    set: button('Job', opens(entryJobForm, id, jobId)),
  }
}

async function entryJobForm(entryId: number, chosen: number | null): Promise<void> {
  const { rows } = await api('jobs:list', { briefly: true })
  const jobId = jobField(
    rows.map(({ job }) => job),
    chosen,
  )
  if (!jobId) return jobForm()
  await form({
    title: `What entry #${entryId} was for`,
    body: html`${jobId}
      ${note(
        'Tagging posts nothing. The expenses of this entry count in what the job cost, unless a bill or a pay run has posted them: those carry jobs of their own.',
      )}`,
    yes: 'Save',
    submit: () => api('jobs:tagEntry', { entryId, jobId: jobId.value }),
    done: 'Saved. Nothing was posted.',
  })
}
entryJobForm.comesTo = 'jobs:tagEntry' as const
