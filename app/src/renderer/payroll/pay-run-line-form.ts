/** The dialog that changes a line of a draft pay run. */
import { allocateEvenly } from '../../core/ledger/money'
import type { WorkWeek } from '../../core/payroll/pay/gross-pay'
import type { PayRunLine, PayRunView } from '../../core/payroll/pay/run-view'
import { amountField, api, editing, form, hoursField, html, quantityField, read } from '../frame'
import { hoursCaption, isByUnit, unitsCaption, weeksToPay } from './pay-run-weeks'

export async function payRunLineForm(line: PayRunLine, run: PayRunView): Promise<void> {
  const { id, workerId, worker, bonus, withheld, units } = line
  const weeks = weeksOf(line, run).map((week) => ({
    ...week,
    hours: hoursField(hoursCaption(run, week.start), week.hours ?? 0, { blank: 0 }),
    units: quantityField(unitsCaption(run, week.start), week.units ?? 0, { blank: 0 }),
  }))
  const typed = {
    bonus: amountField('Bonus', bonus, { blank: 0 }),
    withheld: amountField('Tax withheld', withheld, { blank: 0 }),
  }
  const work = () => weeks.map((week) => read(week))
  const before = JSON.stringify(work())
  const edit = editing(
    // The form also shows weeks without pay, and shares out the days that no week has as its own. The line gets these
    // only if the person changes them.
    () => {
      const isChanged = JSON.stringify(work()) !== before
      const paid = isChanged ? { weeks: weeksToPay(work(), workerId, run), units: 0 } : { weeks: line.weeks, units }
      return { ...read(typed), ...paid }
    },
    typed,
  )
  await form({
    title: `${worker.name} on this run`,
    body: html`<div class="row3">${weeks.map(({ hours }) => hours)}</div>
      ${isByUnit(worker) && html`<div class="row3">${weeks.map((week) => week.units)}</div>`}
      <div class="row3">${typed.bonus} ${run.remit === 'self' && typed.withheld}</div>`,
    yes: 'Save',
    submit: () => edit.save(({ was, ...patch }) => api('payrun:updateLine', { id, patch, was })),
    done: 'Changed.',
  })
}
payRunLineForm.comesTo = 'payrun:updateLine' as const

/** The line's weeks with all their days or units, together with the other workweeks of the run. */
function weeksOf({ weeks, units }: PayRunLine, { workweeks }: PayRunView): (WorkWeek & { start: string })[] {
  const written = weeks.length ? weeks : [{}]
  const shares = allocateEvenly(units, written.length)
  const paid = written.map((week: WorkWeek, place) => ({
    ...week,
    start: week.start ?? workweeks[place] ?? '',
    units: (week.units ?? 0) + (shares[place] ?? 0),
  }))
  const others = workweeks.filter((start) => !paid.some((week) => week.start === start)).map((start) => ({ start }))
  return [...paid, ...others].sort((one, other) => one.start.localeCompare(other.start))
}
