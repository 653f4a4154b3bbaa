/** The panel that adds a worker to a pay run, with typed hours or those from the timesheet. */
import type { Answer } from '../../api'
import type { WorkWeek } from '../../core/payroll/pay/gross-pay'
import type { PayRunView } from '../../core/payroll/pay/run-view'
import {
  amountField,
  api,
  byId,
  type Choice,
  checkField,
  comboField,
  confirmBox,
  counted,
  deed,
  done,
  form,
  hoursField,
  html,
  live,
  type Markup,
  panel,
  part,
  qty,
  quantityField,
  read,
  suggestField,
} from '../frame'
import { openJobs } from '../jobs/choices'
import { KIND_LABEL } from './labels'
import { hoursCaption, isByUnit, unitsCaption, weeksToPay } from './pay-run-weeks'

type Worker = Answer<'workers:list'>[number]

export async function addingPanel(run: PayRunView): Promise<Markup> {
  const [workers, jobs] = await Promise.all([api('workers:list', {}), openJobs()])
  const worker = workerPicker(workers)
  const job = suggestField('Job, if the work was for one', byId(jobs), {
    placeholder: 'Boathouse roof',
    none: (typed) => `“${typed}” stays on the line in words.`,
  })
  const weeks = weekFields(run, () => worker.valueIfAny)
  const absent = checkField('Not worked: sick or on holiday', false, {
    hidden: () => worker.valueIfAny?.payBasis === 'salary',
  })
  const bonus = amountField('Bonus, if any', null, { placeholder: '0.00', blank: 0 })
  const withheld = amountField('Tax withheld', null, { placeholder: '0.00', blank: 0 })
  const isSelf = run.remit === 'self'
  const pay = () => ({
    runId: run.id,
    workerId: worker.value.id,
    bonus: bonus.value,
    withheld: isSelf ? withheld.value : 0,
  })

  const addTyped = async () => {
    const chosen = job.value
    const line = pay()
    const typed = weeks.map(({ units, ...week }) => ({
      ...read({ ...week, absent }),
      ...(isByUnit(worker.value) && read({ units })),
    }))
    await api('payrun:addLine', {
      ...line,
      ...(typeof chosen === 'number' ? { jobId: chosen } : { job: chosen }),
      weeks: weeksToPay(typed, line.workerId, run),
    })
    await done('Added.')
  }
  const addTimesheet = async () => {
    if (!(await isOtherWork(worker.value, run))) return
    const add = (units: WorkWeek[] = []) => api('time:pay', { ...pay(), ...periodOf(run), weeks: units, byJob: true })
    if (isByUnit(worker.value)) await timesheetForm(worker.value, run, add)
    else await done(added(await add()))
  }
  const timesheet = part(() => timesheetOf(worker.valueIfAny, run, addTimesheet))
  worker.whenChanged(timesheet.refresh)

  return panel(
    'Add somebody to this run',
    html`<div class="panel-body">
        <div class="row">${worker} ${job}</div>
        <div class="row">${weeks.map(({ hours }) => hours)} ${bonus} ${isSelf && withheld}</div>
        <div class="row">${weeks.map(({ units }) => units)}</div>
        ${absent}
        <p class="dim">
          ${live(() => hintOn(worker.valueIfAny, run))} ${!isSelf && 'Your provider handles withholding.'}
        </p>
      </div>
      <div class="panel-foot">${timesheet} ${deed('payrun:addLine', 'Add to run', addTyped, 'primary')}</div>`,
  )
}

/** Asks whether a timesheet is to be paid besides hours that were typed for the same weeks. */
async function isOtherWork(worker: Worker, run: PayRunView): Promise<boolean> {
  const { typedMilli, totalMilli } = await api('time:payrollHours', { workerId: worker.id, ...periodOf(run) })
  const question = `${sayTyped(typedMilli)} Pay the ${qty(totalMilli)} hours of the timesheet as well?`
  return !typedMilli || confirmBox(question, { yes: 'Pay them as well' })
}

const sayTyped = (typed: number): string => (typed ? `${qty(typed)} hours were typed for the same weeks before.` : '')

/** The fields for the hours of each workweek, and for its days or units if the person is paid by them. */
const weekFields = (run: PayRunView, paid: () => Worker | null) =>
  run.workweeks.map((start) => ({
    start,
    hours: hoursField(hoursCaption(run, start), null, { placeholder: '40', blank: 0 }),
    units: quantityField(unitsCaption(run, start), null, {
      placeholder: '5',
      blank: 0,
      hidden: () => !isByUnit(paid()),
    }),
  }))

const added = ({ hoursMilli, entries }: Answer<'time:pay'>): string =>
  `Added ${qty(hoursMilli)} hours from ${counted(entries, 'timesheet entry', 'timesheet entries')}.`

/** Asks how many days or units the hours on a timesheet were. Days are filled in from it. */
async function timesheetForm(
  worker: Worker,
  run: PayRunView,
  add: (units: WorkWeek[]) => Promise<Answer<'time:pay'>>,
): Promise<void> {
  const report = await api('time:payrollHours', { workerId: worker.id, ...periodOf(run) })
  const weeks = report.detail.map(({ start, hours, days }) => ({
    start,
    units: quantityField(unitsCaption(run, start), worker.payBasis === 'day' ? days : null, {
      blank: 0,
      hint: `${qty(hours)} hours`,
    }),
  }))
  await form({
    title: `The timesheet of ${worker.name}`,
    body: html`<div class="row3">${weeks.map(({ units }) => units)}</div>`,
    yes: 'Add to run',
    submit: () => add(weeks.map((week) => read(week))),
    done: added,
  })
}

const periodOf = ({ periodStart, periodEnd }: PayRunView) => ({ from: periodStart, to: periodEnd })

/** The field for choosing a worker, who is found by name or role. */
function workerPicker(workers: Worker[]) {
  const choices = workers.map((worker): Choice<Worker> => {
    const { name, role, rateLabel, kind } = worker
    return {
      value: worker,
      words: `${name} · ${rateLabel}`,
      code: name,
      about: [role, KIND_LABEL[kind] ?? kind].filter(Boolean).join(', '),
    }
  })
  return comboField('Who', choices, null, {
    placeholder: 'Type a name',
    none: (typed) => `Nobody matches “${typed}”. Add them with “Add a worker”.`,
  })
}

function hintOn(worker: Worker | null, { lines }: PayRunView): string {
  if (!worker) return ''
  const { id, name, payBasis, rateLabel, otExempt } = worker
  if (payBasis === 'hourly') {
    return `${name} is on ${rateLabel}. Anything over 40 hours in a week is overtime at one and a half times the regular rate.`
  }
  if (payBasis !== 'salary') {
    return `${name} is on ${rateLabel}. Enter the hours too: overtime is owed on a day rate as well.`
  }
  if (lines.some(({ workerId }) => workerId === id)) {
    return `${name} is on this run already. Another line pays the salary again.`
  }
  return `${name} is on ${rateLabel}. Hours are still worth entering${otExempt ? ' for costing a job' : ', and overtime is owed on them'}.`
}

/** The button that adds the worker's timesheet, and how many hours there are to add. */
async function timesheetOf(worker: Worker | null, run: PayRunView, take: () => Promise<void>): Promise<Markup> {
  const report = worker && (await api('time:payrollHours', { workerId: worker.id, ...periodOf(run) }).catch(() => null))
  const words = worker ? whatIsOn(report, worker.name, run) : 'Pick someone to see the hours on their timesheet.'
  return html`<span class="dim grow" role="status">${words} ${report && sayLate(report)}</span>
    ${deed('time:pay', 'Add their timesheet hours', take, '', !report?.totalMilli)}`
}

const sayLate = ({ lateMilli, lateFrom }: Answer<'time:payrollHours'>): string =>
  lateMilli > 0
    ? `Hours of an earlier period, from ${lateFrom} on, are not paid yet: ${qty(lateMilli)}. Start another pay run for that period.`
    : ''

function whatIsOn(report: Answer<'time:payrollHours'> | null, name: string, run: PayRunView): string {
  if (!report) return 'Their timesheet could not be read just now.'
  const { totalMilli, alreadyPaidMilli, onDraftMilli, typedMilli } = report
  if (totalMilli > 0) {
    const paid = alreadyPaidMilli > 0 && `, plus ${qty(alreadyPaidMilli)} already paid on another run`
    return `${qty(totalMilli)} hours on their timesheet this period${paid || ''}. ${sayTyped(typedMilli)}`
  }
  if (onDraftMilli > 0) return `Their ${qty(onDraftMilli)} timesheet hours this period are already on a pay run.`
  if (alreadyPaidMilli > 0) return 'Every hour on their timesheet this period is already on a posted pay run.'
  return `No hours on ${name}'s timesheet from ${run.periodStart} to ${run.periodEnd}. Log them on the Time screen, under Work and pay, then come back.`
}
