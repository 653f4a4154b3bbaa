/** The dialog for a new job. */
import { customerField } from '../customers'
import { api, dateField, form, html, note, notesField, optional, read, textField } from '../frame'
import { showJob } from './job-view'

/** Adds a job, and shows it. */
export async function jobForm(): Promise<void> {
  const id = await newJob()
  if (id) await showJob(id)
}
jobForm.comesTo = 'jobs:create' as const

/** The new job's id, or null if the dialog was closed. */
export async function newJob(customerId?: number): Promise<number | null> {
  const typed = {
    code: textField('Code', '', { placeholder: 'ROOF-12' }),
    name: textField('Name', '', { placeholder: 'New roof on the boathouse' }),
    customerId: optional(customerField(await api('customers:list'), customerId ?? null)),
    started: dateField('Started'),
    note: notesField('Note'),
  }
  return form({
    title: 'New job',
    body: html`<div class="row2">${typed.code} ${typed.started}</div>
      ${typed.name} ${typed.customerId} ${typed.note}
      ${note(
        'The code is what goes on a timesheet, so keep it short. Creating a job posts nothing and changes nothing already in the books.',
      )}`,
    yes: 'Create',
    submit: () => api('jobs:create', read(typed)),
    done: 'Job created.',
  })
}
