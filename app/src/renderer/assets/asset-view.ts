/** A fixed asset with its depreciation schedule. */
import type { Answer } from '../../api'
import type { AssetView } from '../../core/assets/assets'
import { sumOf } from '../../core/ledger/money'
import {
  api,
  button,
  type Close,
  card,
  confirmBox,
  deed,
  done,
  existing,
  html,
  list,
  type Markup,
  modal,
  money,
  note,
  opens,
  panel,
  today,
} from '../frame'
import { assetForm } from './asset-form'
import { disposeForm } from './dispose-form'
import { METHOD_LABEL } from './labels'

export const showAsset = (id: number): Promise<void> =>
  modal(async (close) => {
    const asset = existing(await api('assets:get', { id }), 'asset')
    const schedule = await api('assets:schedule', { id })
    const { name, acquired_date, cost_cents, method, disposed_date, voided_on } = asset
    return {
      title: name,
      body: html`<div class="cards">
          ${card('Acquired', acquired_date)} ${card('Cost', money(cost_cents))}
          ${card('Method', METHOD_LABEL[method] ?? method)}
        </div>
        ${disposed_date && note(`Disposed of on ${disposed_date}. If that was a mistake, reverse its entry in the journal.`, 'warn')}
        ${voided_on && note('Recorded by mistake, so it is off the register.', 'warn')}
        ${schedule.length ? scheduleOf(schedule) : note('This asset is not depreciated.')}`,
      buttons:
        !disposed_date &&
        !voided_on &&
        html`${deed('assets:void', 'Recorded by mistake', () => recordAnew(asset, close), 'danger')}
          ${button('Sold or scrapped', opens(disposeForm, asset), 'danger')}`,
    }
  })
showAsset.comesTo = 'assets:get' as const

async function recordAnew(asset: AssetView, close: Close): Promise<void> {
  const question = `Was ${asset.name} recorded by mistake? Its depreciation is taken back, and it leaves the register without a loss. Then you can record it as it should be.`
  if (!(await confirmBox(question, { yes: 'Take it off', danger: true }))) return
  await api('assets:void', { id: asset.id })
  close()
  await done('Off the register, and its depreciation is taken back.')
  await assetForm(asset)
}

function scheduleOf(schedule: Answer<'assets:schedule'>): Markup {
  const reached = schedule.filter(({ periodEnd }) => periodEnd <= today()).length
  const total = sumOf(schedule, ({ amount }) => amount)
  return panel(
    `Schedule · ${reached} of ${schedule.length} months reached`,
    list({
      label: 'Schedule',
      rows: schedule,
      columns: [
        { head: 'Month end', class: 'mono', cell: (month) => month.periodEnd },
        { head: 'Charge', class: 'n', cell: (month) => money(month.amount), total: money(total) },
        { head: 'Accumulated', class: 'n', cell: (month) => money(month.accumulated) },
        { head: 'Book value', class: 'n', cell: (month) => money(month.bookValue) },
      ],
    }),
  )
}
