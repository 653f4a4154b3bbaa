/** Shows and changes the job and the class of entries and documents. */
import type { EntryView } from '../../core/ledger/journal'
import type { PayRunLine } from '../../core/payroll/pay/run-view'
import type { EstimateView } from '../../core/quotes/estimates'
import {
  api,
  apiIfMay,
  byId,
  type Changes,
  comboField,
  editing,
  form,
  html,
  linky,
  type Markup,
  note,
  opens,
  optional,
} from '../frame'
import { jobField } from './choices'
import { newJob } from './job-form'

/** A record that can have a job, a class or both. */
interface Tagged {
  /** The record's name for use in a sentence, such as "entry #5". */
  words: string
  /** Whom a job that is made for it would be for. */
  customerId?: number
  jobId: number | null
  /** What somebody who chooses its job should know. */
  aboutJob?: string
  /** More than one when the lines have different classes. */
  classIds: number[]
  /** The accounts of lines that count in no class, although others do. */
  unclassed?: string[]
  putOnJob?(change: Changes<{ jobId: number | null }>): Promise<unknown>
  putInClass?(change: Changes<{ classId: number | null }>): Promise<unknown>
}

export const tagsOfEntry = ({ id, lines }: EntryView): Promise<Markup> =>
  tagsOf({
    unclassed: lines
      .filter(({ type, class_id }) => (type === 'revenue' || type === 'expense') && class_id === null)
      .map(({ code, name }) => `${code} ${name}`),
    words: `entry #${id}`,
    jobId: jobOf(lines),
    aboutJob:
      'The expenses of an entry count for its job, unless a bill, a sale or a pay run has posted them: those carry jobs of their own.',
    classIds: [...new Set(lines.flatMap(({ class_id }) => class_id ?? []))],
    putOnJob: (change) => api('jobs:tagEntry', { entryId: id, ...change }),
    putInClass: (change) => api('classify:entry', { entryId: id, ...change }),
  })

interface TaggedDocument {
  id: number
  /** Only an invoice has one. */
  customer_id?: number
  job_id: number | null
  class_id?: number | null
}

/** The job and class of an invoice or a bill. Changing the class also changes it in the document's entry. */
export const tagsOfDocument = (
  table: 'invoices' | 'bills',
  words: string,
  { id, customer_id, job_id, class_id }: TaggedDocument,
): Promise<Markup> =>
  tagsOf({
    words,
    customerId: customer_id,
    jobId: job_id,
    classIds: class_id == null ? [] : [class_id],
    putOnJob: (change) => api('jobs:tag', { table, id, ...change }),
    putInClass: (change) => api('classify:tag', { table, id, ...change }),
  })

export const jobOfQuote = ({ id, number, customer_id, job_id }: EstimateView): Promise<Markup> =>
  tagsOf({
    words: `quote ${number}`,
    customerId: customer_id,
    jobId: job_id,
    classIds: [],
    putOnJob: (change) => api('jobs:tag', { table: 'estimates', id, ...change }),
  })

/** Asks what somebody's work on a posted pay run was for. */
export const jobOfPayForm = ({ id, worker, jobId }: PayRunLine): Promise<void> =>
  tagForm({
    words: `the pay of ${worker.name}`,
    jobId,
    classIds: [],
    putOnJob: (change) => api('jobs:tag', { table: 'pay_run_lines', id, ...change }),
  })
jobOfPayForm.comesTo = 'jobs:tag' as const

/** The class of a credit note. Jobs do not count credit notes. Shows nothing as long as there are no classes. */
export async function classOfCredit(
  table: 'credit_memos' | 'vendor_credits',
  { id, class_id }: { id: number; class_id?: number | null },
): Promise<Markup | false> {
  const classes = await apiIfMay('classes:list', {})
  if (!classes?.length) return false
  return tagsOf({
    words: 'this credit',
    jobId: null,
    classIds: class_id == null ? [] : [class_id],
    putInClass: (change) => api('classify:tag', { table, id, ...change }),
  })
}

const jobOf = (lines: EntryView['lines']): number | null => lines.find(({ job_id }) => job_id !== null)?.job_id ?? null

async function tagsOf(tagged: Tagged): Promise<Markup> {
  const { jobId, classIds, unclassed = [], putOnJob, putInClass } = tagged
  const [job, ...classes] = await Promise.all([
    jobId === null ? null : apiIfMay('jobs:get', { id: jobId }),
    ...classIds.map((id) => apiIfMay('classes:get', { id })),
  ])
  const codes = classes.flatMap((found) => found?.code ?? [])
  const apart = unclassed.length ? `, apart from ${unclassed.join(' and ')}` : ''
  const places = [putOnJob && 'on a job', putInClass && 'in a class'].filter(Boolean)
  return html`<p class="dim">
    ${job && `For the job ${job.code} ${job.name}.`} ${codes.length > 0 && `Counts in ${codes.join(' and ')}${apart}.`}
    <span class="acts">${linky(job || codes.length ? 'Change that' : `Put it ${places.join(' or ')}`, opens(tagForm, tagged))}</span>
  </p>`
}

/** `chosen` is a job that the form proposes in place of the present one. */
async function tagForm(tagged: Tagged, chosen = tagged.jobId): Promise<void> {
  const { words, jobId, aboutJob, classIds, putOnJob, putInClass } = tagged
  const [jobs, classes] = await Promise.all([
    putOnJob && api('jobs:list', { briefly: true }),
    putInClass && apiIfMay('classes:list', {}),
  ])
  const job = jobField(jobs?.rows.map((row) => row.job) ?? [], chosen)
  const [classId, ...others] = classIds
  const classField = classes?.length
    ? optional(comboField('Class', byId(classes), others.length ? null : classId, { placeholder: 'None' }))
    : null
  if (!job && !classField) {
    const created = await newJob(tagged.customerId)
    return created ? tagForm(tagged, created) : undefined
  }
  const ofJob = editing(() => ({ jobId: job?.value ?? null }), { jobId: job }, { jobId })
  const ofClass = editing(() => ({ classId: classField?.value ?? null }), { classId: classField })
  await form({
    title: `What ${words} was for`,
    body: html`${job} ${classField}
      ${note(html`${explanation(job !== null, classField !== null)} ${job && aboutJob}`)}`,
    yes: 'Save',
    async submit() {
      if (putOnJob && ofJob.isChanged) await ofJob.save(putOnJob)
      if (putInClass && ofClass.isChanged) await ofClass.save(putInClass)
    },
    done: 'Saved. Nothing was posted.',
  })
}
tagForm.comesTo = 'jobs:tag' as const

const explanation = (hasJob: boolean, hasClass: boolean): string =>
  [
    hasJob && hasClass ? 'Neither changes the books.' : 'This changes nothing in the books.',
    hasJob && 'A job shows what a piece of work earned and cost.',
    hasClass && 'A class shows how a part of the business did.',
  ]
    .filter(Boolean)
    .join(' ')
