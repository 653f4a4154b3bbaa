/** The operations of jobs: creating them, assigning entries and lines to them, and their profit. */
import { mayAlso } from '../core/access/users'
import { jobProfit } from '../core/job-costing/job-profit'
import { type JobTag, jobOfEntry, jobOn, tagEntryToJob, taggable, tagToJob } from '../core/job-costing/job-tagging'
import { createJob, getJob, jobByCode, setJobStatus } from '../core/jobs/jobs'
import { type ById, besideBooks, onBooks, rewriting } from './engine'

export const jobs = {
  'jobs:list': besideBooks('jobList'),
  'jobs:get': onBooks((db, { id }: ById) => getJob(db, id)),
  'jobs:byCode': onBooks((db, { code }: { code: string }) => jobByCode(db, code)),
  'jobs:create': onBooks(createJob),
  'jobs:setStatus': onBooks(setJobStatus),
  'jobs:profit': onBooks(jobProfit),
  'jobs:tag': rewriting(
    (db, row: JobTag) => ({ jobId: jobOn(db, row) }),
    (db, tag) => {
      // Alone on a job, it would show in the job's profit what somebody is paid.
      if (tag.table === 'pay_run_lines' && !mayAlso(db, 'payrun:taggable')) {
        throw new Error('Only somebody who may see what people are paid can put pay on a job.')
      }
      return tagToJob(db, tag)
    },
  ),
  'jobs:tagEntry': rewriting((db, { entryId }) => ({ jobId: jobOfEntry(db, entryId) }), tagEntryToJob),
  'jobs:taggable': onBooks(taggable),
}
