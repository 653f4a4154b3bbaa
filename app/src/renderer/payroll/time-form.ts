/** The dialog that logs hours, or changes them until they are billed or paid. */
import type { TimeEntryView } from '../../core/payroll/hours/time-entries'
import {
  amountField,
  api,
  apiIfMay,
  byId,
  byName,
  type Choice,
  comboField,
  dateField,
  editing,
  existing,
  form,
  hoursField,
  html,
  type Markup,
  modal,
  note,
  optional,
  read,
  selectField,
  textField,
  today,
} from '../frame'
import { openJobs } from '../jobs/choices'
import { addWorkerFirst, workerField } from './choices'
import { shownWeek, showWeekOf } from './shown-week'

const BILLABLE: Choice<boolean | null>[] = [
  { value: null, words: 'work it out' },
  { value: true, words: 'yes' },
  { value: false, words: 'no' },
]

export async function logTimeForm(day = today()): Promise<void> {
  const workers = await api('time:workers')
  if (!workers.length) throw new Error(`Nobody to log time for: ${addWorkerFirst()}.`)
  const typed = { workerId: workerField(workers, shownWeek.workerId), ...(await fieldsOf(null, day)) }
  await form({
    title: 'Log time',
    body: bodyOf(typed),
    yes: 'Log it',
    async submit() {
      const entry = read(typed)
      await api('time:log', entry)
      showWeekOf(entry.workerId, entry.date)
    },
    done: 'Logged.',
  })
}
logTimeForm.comesTo = 'time:log' as const

export async function showTime(id: number): Promise<void> {
  const entry = existing(await api('time:get', { id }), 'time entry')
  const { worker_id: workerId, worker_name: words, billed, paid } = entry
  const who = selectField('Who', [{ value: workerId, words }], workerId, { disabled: true })
  const typed = await fieldsOf(entry, entry.entry_date)
  if (billed || paid) return showFrozen(entry, bodyOf({ workerId: who, ...typed }))
  // The rate that an empty field stands for. If the entry had none, it is looked up again when saving.
  let usualRate = entry.rate_cents
  const edit = editing(() => ({ ...read(typed), rate: typed.rate.value ?? usualRate }), typed)
  await form({
    title: 'Time entry',
    body: bodyOf({ workerId: who, ...typed }),
    also: { Delete: { submit: () => deleteTime(id), done: 'Deleted.', isDanger: true } },
    yes: 'Save',
    async submit() {
      if (!usualRate) usualRate = (await api('time:rate', { workerId, itemId: typed.itemId?.value })).rate
      await edit.save((changes) => api('time:edit', { id, ...changes }))
      showWeekOf(workerId, typed.date.value)
    },
    done: 'Saved.',
  })
}
showTime.comesTo = 'time:edit' as const

async function deleteTime(id: number): Promise<void> {
  await api('time:delete', { id })
}

const showFrozen = ({ billed, invoice_number, pay_run_id }: TimeEntryView, body: Markup): Promise<void> =>
  modal(() => ({
    title: 'Time entry',
    body: html`${note(
      html`<b>This hour cannot be changed.</b>
        ${
          billed
            ? `It is on invoice ${invoice_number}. Credit or void that invoice and it comes back.`
            : `It was paid on pay run ${pay_run_id}. Correct it with an adjustment.`
        }`,
      'warn',
    )}
      ${body}`,
  }))

type Fields = Awaited<ReturnType<typeof fieldsOf>>

const bodyOf = (typed: Fields & { workerId: ReturnType<typeof workerField> }): Markup => html`
  <div class="row">${typed.workerId} ${typed.date} ${typed.hours}</div>
  <div class="row">${typed.jobId} ${typed.customerId} ${typed.itemId}</div>
  ${typed.description}
  <div class="row2">${typed.billable} ${typed.rate}</div>
  ${note('A job supplies the customer, so you do not have to pick both. Logging time posts nothing.')}`

/** The fields for a time entry, apart from the worker. They are disabled once the hours are billed or paid. */
async function fieldsOf(entry: TimeEntryView | null, day: string) {
  const [jobs, customers = [], items = []] = await Promise.all([
    openJobs(),
    apiIfMay('customers:list'),
    apiIfMay('items:list'),
  ])
  const disabled = Boolean(entry?.billed || entry?.paid)
  /**
   * A list field that always includes the entry's present value. It could be missing otherwise, because it was closed
   * since or the person may not see the list.
   */
  const choice = (
    caption: string,
    none: string,
    choices: Choice<number>[],
    id?: number | null,
    words?: string | null,
  ) => {
    const isMissing = id && !choices.some(({ value }) => value === id)
    const all = isMissing ? [{ value: id, words: words ?? '' }, ...choices] : choices
    return all.length ? optional(comboField(caption, all, id, { placeholder: none, disabled })) : null
  }
  const jobId = choice('Job', 'None', byId(jobs), entry?.job_id, entry?.job_code)
  const customerId = choice('Customer', 'None', byName(customers), entry?.customer_id, entry?.customer_name)
  // Choosing another job also selects its customer. Otherwise the hours would be billed to the previous one.
  jobId?.whenChanged(({ valueIfAny }) => {
    const job = jobs.find(({ id }) => id === valueIfAny)
    if (job?.customer_id && customerId) customerId.value = job.customer_id
  })
  return {
    date: dateField('Date', day, { disabled }),
    hours: hoursField('Hours', entry?.hours_milli, { placeholder: '7.5 or 7:30', disabled }),
    jobId,
    customerId,
    itemId: choice('Charged as', 'A plain rate', byId(items), entry?.item_id, entry?.item_name),
    description: textField('What you did', entry?.description, { disabled }),
    billable: selectField('Billable', BILLABLE, entry && entry.billable === 1, { disabled }),
    rate: optional(
      amountField('Rate an hour', entry?.rate_cents || null, {
        placeholder: 'from the item or the worker',
        least: 0,
        disabled,
      }),
    ),
  }
}
