/** The dialog that changes what somebody is paid on a run that is still a draft. */
import type { PayRunLine, PayRunView } from '../../core/payroll/run-view'
import { amountField, api, form, hoursField, html, quantityField } from '../frame'

export async function payRunLineForm(line: PayRunLine, { remit, weekCount }: PayRunView): Promise<void> {
  const { id, worker, bonus, withheld, units } = line
  const isByUnit = worker.payBasis === 'day' || worker.payBasis === 'piece'
  const weeks = Array.from({ length: Math.max(weekCount, line.weeks.length) }, (_, at) => {
    const week = line.weeks[at] ?? {}
    return { week, hours: hoursField(`Hours in week ${at + 1}`, week.hours ?? 0, { blank: 0 }) }
  })
  const typed = {
    units: quantityField('Days or units', units, { blank: 0 }),
    bonus: amountField('Bonus', bonus, { blank: 0 }),
    withheld: amountField('Tax withheld', withheld, { blank: 0 }),
  }
  await form({
    title: `${worker.name} on this run`,
    body: html`<div class="row3">${weeks.map(({ hours }) => hours)}</div>
      <div class="row3">${isByUnit && typed.units} ${typed.bonus} ${remit === 'self' && typed.withheld}</div>`,
    yes: 'Save',
    submit: () =>
      api('payrun:updateLine', {
        id,
        patch: {
          weeks: weeks.map(({ week, hours }) => ({ ...week, hours: hours.value })),
          units: typed.units.value,
          bonus: typed.bonus.value,
          withheld: typed.withheld.value,
        },
      }),
    done: 'Changed.',
  })
}
payRunLineForm.comesTo = 'payrun:updateLine' as const
