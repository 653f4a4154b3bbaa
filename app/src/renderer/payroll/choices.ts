/** Whom and what hours can be for, as far as the person may know of it. */
import type { Answer } from '../../api'
import type { Job } from '../../core/payroll/jobs'
import { apiIfMay, byId, type Choice, comboField, optional, selectField } from '../frame'

export async function openJobs(): Promise<Job[]> {
  const jobs = await apiIfMay('jobs:list', { status: 'open', briefly: true })
  return jobs?.rows.map(({ job }) => job) ?? []
}

/** What something is for. It is not asked where there is no job to choose. */
export const jobField = (jobs: Job[], chosen?: number | null) =>
  jobs.length ? optional(comboField('Job', byId(jobs), chosen, { placeholder: 'None' })) : null

/** People and firms as choices, each by its id. */
export const byName = (records: readonly { id: number; name: string }[]): Choice<number>[] =>
  records.map(({ id, name }) => ({ value: id, words: name }))

export const workerField = (workers: Answer<'time:workers'>, chosen?: number | null) =>
  selectField('Who', byName(workers), chosen)
