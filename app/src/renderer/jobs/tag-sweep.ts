/** The dialog that assigns many invoices, bills, pay run lines and quotes to jobs at once. */
import type { Answer, Payload } from '../../api'
import type { Job } from '../../core/jobs/jobs'
import {
  api,
  apiIfMay,
  byId,
  comboField,
  empty,
  form,
  html,
  type Markup,
  modal,
  money,
  note,
  optional,
  panel,
  read,
  table,
} from '../frame'

type Document = Answer<'jobs:taggable'>['invoices'][number]
type Line = ReturnType<typeof newLine>

/**
 * A document with the field for its job. The field suggests the job of the quote or hours from which the document was
 * made.
 */
const newLine = (table: Payload<'jobs:tag'>['table'], document: Document, jobs: Job[], from?: Job) => ({
  document,
  tag: {
    table,
    id: document.id,
    jobId: optional(comboField('Job', byId(jobs), proposed(document, from), { placeholder: 'Leave it as it is' })),
  },
})

/** When the dialog was opened from a job, only that job is suggested. */
const proposed = ({ fromJobId }: Document, from?: Job): number | null =>
  !from || from.id === fromJobId ? fromJobId : null

/** When the dialog was opened from a job, that one stands first in the list. False when there is no job yet. */
export async function tagSweep(from?: Job): Promise<boolean> {
  const [{ invoices, bills, estimates }, pay = [], { rows }] = await Promise.all([
    api('jobs:taggable', {}),
    apiIfMay('payrun:taggable', {}),
    api('jobs:list', { briefly: true }),
  ])
  const others = rows.map(({ job }) => job).filter(({ id }) => id !== from?.id)
  const jobs = from ? [from, ...others] : others
  if (!jobs.length) return false
  const kinds = {
    Invoices: invoices.map((each) => newLine('invoices', each, jobs, from)),
    Bills: bills.map((each) => newLine('bills', each, jobs, from)),
    Pay: pay.map((each) => newLine('pay_run_lines', each, jobs, from)),
    Quotes: estimates.map((each) => newLine('estimates', each, jobs, from)),
  }
  const isDone = Object.values(kinds).every((lines) => !lines.length)
  await (isDone ? nothingToTag() : tagForm(kinds))
  return true
}
tagSweep.comesTo = 'jobs:tag' as const

const tagForm = (kinds: Record<string, Line[]>): Promise<unknown> =>
  form({
    title: 'Tag what is untagged',
    body: html`${Object.entries(kinds).map(([title, found]) => found.length > 0 && panel(title, tableOf(title, found)))}
      ${note(
        'Tagging posts nothing. The journal entry is identical whether or not a job is on it. The job only makes it findable afterwards.',
      )}`,
    no: 'Close',
    yes: 'Tag them',
    async submit() {
      const tags = Object.values(kinds)
        .flatMap((lines) => lines.map(({ tag }) => read(tag)))
        .filter(({ jobId }) => jobId !== null)
      for (const tag of tags) await api('jobs:tag', tag)
      return tags.length
    },
    done: (count) => (count ? `Tagged ${count}. Nothing was posted.` : 'Nothing was selected.'),
  })

const tableOf = (label: string, rows: Line[]): Markup =>
  table({
    label,
    rows,
    columns: [
      { head: 'Ref', class: 'mono', cell: ({ document }) => document.number || `#${document.id}` },
      { head: 'Who', cell: ({ document }) => document.who },
      { head: 'Date', class: 'mono', cell: ({ document }) => document.date },
      { head: 'Amount', class: 'n', cell: ({ document }) => money(document.amount) },
      { head: 'Job', cell: ({ tag }) => tag.jobId },
    ],
  })

const nothingToTag = (): Promise<void> =>
  modal(() => ({
    title: 'Tag what is untagged',
    body: empty(
      'Everything with money on it is already on a job.',
      'Cash and card costs are tagged from the Journal, by opening the entry.',
    ),
  }))
