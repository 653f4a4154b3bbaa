/** The screen of jobs, with the profit of each. */
import type { Answer } from '../../api'
import {
  api,
  button,
  card,
  counted,
  empty,
  html,
  isDrawnAgain,
  later,
  list,
  type Markup,
  money,
  moneyIfAny,
  note,
  opens,
  panel,
  pill,
  screens,
  signed,
  toast,
} from '../frame'
import { jobForm } from './job-form'
import { showJob } from './job-view'
import { JOB_PILL, wholePercent } from './labels'
import { tagSweep } from './tag-sweep'

type Report = Answer<'jobs:list'>

/** This sums the documents of all years. */
const jobs = later(() => api('jobs:list', { briefly: true }))

screens.jobs = async () => {
  // Whoever comes back to the screen sees the last figures until the new ones arrive.
  const isBack = jobs.known && !isDrawnAgain('jobs')
  return {
    buttons: html`${button('Tag what is untagged', opens(tagAll))} ${button('New job', opens(jobForm), 'primary')}`,
    body: isBack ? jobs.shown((report) => report && drawReport(report)) : drawReport(await jobs.fetch()),
  }
}

/** Tags documents to jobs. Where there are no jobs yet, a new one comes first. */
async function tagAll(): Promise<void> {
  if (await tagSweep()) return
  toast('Create a job first.', true)
  await jobForm()
}
tagAll.comesTo = 'jobs:tag' as const

const drawReport = (report: Report): Markup => {
  const { totals, untagged } = report
  return html`<div class="cards">
      ${card('Invoiced', money(totals.invoiced), `across ${counted(totals.jobs, 'job')}, net of tax`)}
      ${card('What it cost', money(totals.cost), 'labour at loaded cost, plus materials')}
      ${card('Margin', money(totals.margin), totals.marginPct === null ? 'nothing invoiced yet' : `${wholePercent(totals.marginPct)} of what was invoiced`)}
    </div>
    ${Object.values(untagged).some(Boolean) && noteOn(untagged)} ${panel('', listOf(report))}`
}

const noteOn = ({ revenue, bills, labour, importedLabour }: Report['untagged']): Markup =>
  note(
    html`<b>Not everything is on a job.</b> ${money(revenue)} invoiced, ${money(bills)} of bills and
      ${money(labour + importedLabour)} of labour carry no job, so they are not in the figures above. Some of that is right (the rent belongs to no job), but
      revenue with no job on it is work nobody can cost.`,
    'warn',
  )

const listOf = ({ rows, totals }: Report): Markup =>
  list({
    label: 'Jobs',
    rows,
    columns: [
      { head: 'Code', class: 'code', cell: ({ job }) => job.code },
      { head: 'Job', cell: ({ job }) => job.name },
      { head: 'Customer', class: 'dim', cell: ({ job }) => job.customer_name, isSpare: true },
      {
        head: 'Quoted',
        class: 'n dim',
        cell: ({ quoted }) => moneyIfAny(quoted) || '—',
        total: money(totals.quoted),
        isSpare: true,
      },
      { head: 'Invoiced', class: 'n', cell: ({ invoiced }) => money(invoiced), total: money(totals.invoiced) },
      { head: 'Labour', class: 'n dim', cell: ({ labour }) => money(labour), total: money(totals.labour) },
      {
        head: 'Materials',
        class: 'n dim',
        cell: ({ materials, goods, other }) => money(materials + goods + other),
        total: money(totals.materials + totals.goods + totals.other),
      },
      {
        head: 'Margin',
        class: 'n',
        cell: ({ margin }) => html`<b>${signed(margin, money)}</b>`,
        total: signed(totals.margin, money),
      },
      {
        head: '%',
        class: 'n dim',
        cell: ({ marginPct }) => signed(marginPct ?? 0, () => wholePercent(marginPct)),
        total: wholePercent(totals.marginPct),
      },
      { head: 'Status', class: 'state', cell: ({ job }) => pill(job.status, JOB_PILL[job.status]), total: '' },
    ],
    keyOf: ({ job }) => job.id,
    open: ({ job }) => opens(showJob, job.id),
    empty: empty(
      'No jobs yet.',
      'A job is a label, not a second set of books: put one on a quote, an invoice, a bill or a line of a pay run and this screen can tell you what the work actually cost. Nothing about a job changes how anything posts.',
    ),
  })
