/** What something can be for, as far as the person may know of it. */
import type { Job } from '../../core/jobs/jobs'
import { apiIfMay, byId, comboField, optional } from '../frame'

export async function openJobs(): Promise<Job[]> {
  const jobs = await apiIfMay('jobs:list', { status: 'open', briefly: true })
  return jobs?.rows.map(({ job }) => job) ?? []
}

/** What something is for. It is not asked where there is no job to choose. */
export const jobField = (jobs: Job[], chosen?: number | null) =>
  jobs.length ? optional(comboField('Job', byId(jobs), chosen, { placeholder: 'None' })) : null
