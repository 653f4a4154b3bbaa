/** The dialog for a new recurring transaction: a journal entry, or a bill from a vendor. */
import type { Answer } from '../../api'
import { sumOf } from '../../core/ledger/money'
import {
  accountField,
  amountField,
  api,
  type Choice,
  dateField,
  form,
  html,
  live,
  mayAsk,
  money,
  note,
  numberField,
  optional,
  part,
  read,
  selectField,
  state,
  textField,
  typedLines,
} from '../frame'
import { entryLines, isWhole } from '../ledger/entry-lines'
import { boughtFor, vendorField } from '../purchasing/vendors'

type Kind = Answer<'recurring:list'>[number]['kind']
type Frequency = Answer<'recurring:list'>[number]['frequency']

const KINDS: Choice<Kind>[] = [
  { value: 'entry', words: 'A journal entry' },
  { value: 'bill', words: 'A bill from a vendor' },
]

const FREQUENCIES: Choice<Frequency>[] = [
  { value: 'monthly', words: 'Every month' },
  { value: 'weekly', words: 'Every week' },
  { value: 'fortnightly', words: 'Every two weeks' },
  { value: 'quarterly', words: 'Every quarter' },
  { value: 'yearly', words: 'Every year' },
]

export async function recurringForm(): Promise<void> {
  const bill = {
    vendorId: vendorField(await api('vendors:list')),
    reference: textField('Their reference', '', { placeholder: 'POL-88' }),
  }
  const typed = {
    name: textField('Name', '', { placeholder: 'Monthly rent' }),
    kind: selectField('What kind', mayAsk('bills:create') ? KINDS : KINDS.slice(0, 1)),
    ...scheduleFields(),
    memo: textField('Memo on each one', '', { placeholder: 'Monthly rent' }),
  }
  const [ofEntry, ofBill] = [entryLines(), billLines()]
  const isBill = () => typed.kind.value === 'bill'
  const content = part(async () =>
    isBill()
      ? html`<div class="row2">${bill.vendorId} ${bill.reference}</div>
          <p class="dim">The period is added to the reference, so September's and October's invoices do not look like the
            same document twice.</p>
          ${ofBill}`
      : ofEntry,
  )
  typed.kind.whenChanged(content.refresh)

  await form({
    title: 'New recurring transaction',
    body: html`<div class="row2">${typed.name} ${typed.memo}</div>
      <div class="row">${typed.frequency} ${typed.dayOfMonth} ${typed.startDate}</div>
      <div class="row2">${typed.endDate} ${typed.kind}</div>
      ${content}
      ${note('This never posts on its own. It appears in the due list on the day, and you press Post.')}`,
    yes: 'Create',
    isReady: () => (isBill() ? totalOf(ofBill.lines) > 0 : isWhole(ofEntry.lines)),
    submit: () =>
      api('recurring:create', {
        ...read(typed),
        ...(isBill() ? { ...read(bill), lines: ofBill.typed } : { lines: linesOfEntry(ofEntry) }),
      }),
    done: 'Created. It will appear in the due list on its day.',
  })
}
recurringForm.comesTo = 'recurring:create' as const

/** The fields for the schedule. A weekly one has no day of the month. */
function scheduleFields() {
  const frequency = selectField('How often', FREQUENCIES)
  const isByWeek = () => frequency.value === 'weekly' || frequency.value === 'fortnightly'
  let usualDay = 1
  const dayOfMonth = optional(numberField('On which day', usualDay, { placeholder: '1 to 31', disabled: isByWeek }))
  frequency.whenChanged(() => {
    dayOfMonth.value = isByWeek() ? null : (dayOfMonth.valueIfAny ?? usualDay)
  })
  const startDate = dateField('Starting')
  let isDayChosen = false
  dayOfMonth.whenChanged(() => {
    isDayChosen = true
  })
  // Or what starts on the 5th would be due on the 1st, and this month's would be missing.
  startDate.whenChanged(() => {
    usualDay = Number(startDate.valueIfAny?.slice(-2)) || usualDay
    if (!isDayChosen && !isByWeek()) dayOfMonth.value = usualDay
  })
  const earliest = () => startDate.valueIfAny
  return {
    frequency,
    dayOfMonth,
    startDate,
    endDate: optional(dateField('Stop after, optional', null, { placeholder: 'leave blank to carry on', earliest })),
  }
}

const newLine = () => ({
  description: textField('Description', '', { placeholder: 'What it is for' }),
  accountCode: accountField('Account', null, boughtFor()),
  amount: amountField('Amount', null, { placeholder: '0.00', least: 0 }),
})

const billLines = () =>
  typedLines({
    label: 'Lines of the bill',
    add: 'Add line',
    line: newLine,
    beside: ({ lines }) =>
      live(
        () => html`<span class="totals" role="status"><span>Each time <b>${money(totalOf(lines))}</b></span></span>`,
      ),
  })

const totalOf = (lines: ReturnType<typeof newLine>[]): number => sumOf(lines, ({ amount }) => amount.valueIfAny ?? 0)

/** The lines as the operation needs them, with account numbers and without empty lines. */
const linesOfEntry = (lines: ReturnType<typeof entryLines>) =>
  lines.typed
    .filter(({ debit, credit }) => debit !== 0 || credit !== 0)
    .map(({ accountId, ...line }) => ({
      ...line,
      accountCode: state.accounts.find(({ id }) => id === accountId)?.code ?? '',
    }))
