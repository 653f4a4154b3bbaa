/** The field for choosing a job. It is left out for people who may not see jobs. */
import type { Job } from '../../core/jobs/jobs'
import { apiIfMay, byId, comboField, optional } from '../frame'

export async function openJobs(): Promise<Job[]> {
  const jobs = await apiIfMay('jobs:list', { status: 'open', briefly: true })
  return jobs?.rows.map(({ job }) => job) ?? []
}

/** A field for a job; null when there are none. */
export const jobField = (jobs: Job[], chosen?: number | null) =>
  jobs.length ? optional(comboField('Job', byId(jobs), chosen, { placeholder: 'None' })) : null
