/** The dialog that changes a line of a draft pay run. */
import type { PayRunLine, PayRunView } from '../../core/payroll/run-view'
import { amountField, api, editing, form, hoursField, html, quantityField, read } from '../frame'
import { weekCaption } from './pay-run-adding'

export async function payRunLineForm(line: PayRunLine, run: PayRunView): Promise<void> {
  const { id, worker, bonus, withheld, units } = line
  const isByUnit = worker.payBasis === 'day' || worker.payBasis === 'piece'
  const weeks = weeksOf(line, run).map((week) => {
    const place = run.workweeks.indexOf(week.start ?? '')
    const caption = place < 0 ? `Week of ${week.start}` : weekCaption(run, place)
    return { ...week, hours: hoursField(caption, week.hours ?? 0, { blank: 0 }) }
  })
  const typed = {
    units: quantityField('Days or units', units, { blank: 0 }),
    bonus: amountField('Bonus', bonus, { blank: 0 }),
    withheld: amountField('Tax withheld', withheld, { blank: 0 }),
  }
  const hours = () => weeks.map((week) => read(week))
  const before = JSON.stringify(hours())
  const edit = editing(
    // The form also shows weeks without pay. They are added to the line only if the person changes the hours.
    () => ({ ...read(typed), weeks: JSON.stringify(hours()) === before ? line.weeks : hours() }),
    typed,
  )
  await form({
    title: `${worker.name} on this run`,
    body: html`<div class="row3">${weeks.map(({ hours }) => hours)}</div>
      <div class="row3">${isByUnit && typed.units} ${typed.bonus} ${run.remit === 'self' && typed.withheld}</div>`,
    yes: 'Save',
    submit: () => edit.save(({ was, ...patch }) => api('payrun:updateLine', { id, patch, was })),
    done: 'Changed.',
  })
}
payRunLineForm.comesTo = 'payrun:updateLine' as const

/** The line's weeks, together with the other workweeks of the run. */
function weeksOf({ weeks }: PayRunLine, { workweeks }: PayRunView): PayRunLine['weeks'] {
  const paid = weeks.map((week, place) => ({ ...week, start: week.start ?? workweeks[place] }))
  const others = workweeks.filter((start) => !paid.some((week) => week.start === start)).map((start) => ({ start }))
  return [...paid, ...others].sort((one, other) => (one.start ?? '').localeCompare(other.start ?? ''))
}
