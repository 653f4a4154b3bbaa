/** The operations of jobs: creating them, assigning entries and lines to them, and their profit. */
import { jobProfit } from '../core/job-costing/job-profit'
import { jobOfEntry, jobOn, tagEntryToJob, taggable, tagToJob } from '../core/job-costing/job-tagging'
import { createJob, getJob, jobByCode, setJobStatus } from '../core/jobs/jobs'
import { type ById, besideBooks, onBooks, rewriting } from './engine'

export const jobs = {
  'jobs:list': besideBooks('jobList'),
  'jobs:get': onBooks((db, { id }: ById) => getJob(db, id)),
  'jobs:byCode': onBooks((db, { code }: { code: string }) => jobByCode(db, code)),
  'jobs:create': onBooks(createJob),
  'jobs:setStatus': onBooks(setJobStatus),
  'jobs:profit': onBooks(jobProfit),
  'jobs:tag': rewriting((db, row) => ({ jobId: jobOn(db, row) }), tagToJob),
  'jobs:tagEntry': rewriting((db, { entryId }) => ({ jobId: jobOfEntry(db, entryId) }), tagEntryToJob),
  'jobs:taggable': onBooks(taggable),
}
