/** The screen of fixed assets: their values, and the depreciation that is due. */
import type { Answer } from '../../api'
import { sumOf } from '../../core/ledger/money'
import {
  api,
  button,
  card,
  confirmBox,
  counted,
  deed,
  does,
  done,
  empty,
  html,
  isDrawnAgain,
  list,
  type Markup,
  money,
  moneyIfAny,
  note,
  opens,
  outOfSight,
  panel,
  pill,
  postInTurn,
  postWords,
  screens,
  tagged,
  today,
} from '../frame'
import { assetForm } from './asset-form'
import { showAsset } from './asset-view'
import { disagreement } from './disagreement'
import { METHOD_LABEL } from './labels'

type Register = Answer<'assets:register'>
type DueMonth = Answer<'assets:due'>[number]

/** With more months due, their list takes the height of the window. */
const DUE_IN_SIGHT = 15

screens.assets = async () => {
  const asOf = today()
  const [register, due, byHand] = await Promise.all([
    api('assets:register', { asOf }),
    api('assets:due', { asOf }),
    api('assets:byHand', { asOf }),
  ])
  const registered = panel('The register', listOf(register, due))
  return {
    buttons: button('Record an asset', opens(assetForm), 'primary'),
    body: html`${figures(register)} ${!register.agrees && !explains(byHand, register) && disagreement(register)}
      ${byHand.length > 0 && postedByHand(byHand, asOf)} ${due.length ? duePanel(due, byHand) : upToDate(register)}
      ${due.length > DUE_IN_SIGHT && !isDrawnAgain('assets') ? outOfSight(() => registered) : registered}`,
  }
}

const figures = ({ totals }: Register): Markup => html`<div class="cards">
  ${card('Cost', money(totals.cost), 'what it was all bought for')}
  ${card('Depreciation', money(totals.accumulated), 'charged so far')}
  ${card('Book value', money(totals.bookValue), 'what the books say it is worth')}
</div>`

/** Whether what was posted by hand is all that the register does not have. */
const explains = (months: DueMonth[], { difference }: Register): boolean =>
  difference.cost === 0 && difference.accumulated + sumOf(months, ({ amount }) => amount) === 0

const postedByHand = (months: DueMonth[], asOf: string): Markup =>
  note(
    html`<b>${money(sumOf(months, ({ amount }) => amount))} of depreciation was posted in the journal already,</b> by your
      accountant for example. Count it for the ${counted(months.length, 'month')} that it covers, or they are charged twice.
      ${button('Count it', does('assets:countByHand', { asOf }, 'Counted. Nothing was posted.'), 'sm')}`,
    'warn',
  )

const upToDate = ({ rows }: Register): Markup =>
  note(
    html`<b>Depreciation is up to date.</b>
      ${rows.length ? 'Nothing is waiting to be charged.' : 'Record an asset and its schedule appears here.'}`,
  )

function duePanel(due: DueMonth[], byHand: DueMonth[]): Markup {
  const total = sumOf(due, ({ amount }) => amount)
  return panel(
    `Depreciation due · ${money(total)} across ${counted(due.length, 'month')}`,
    html`${list({
      label: 'Depreciation due',
      rows: due,
      scrolls: true,
      columns: [
        { head: 'Month end', class: 'mono', cell: (month) => month.periodEnd },
        { head: 'Asset', cell: (month) => month.name },
        { head: 'Charge', class: 'n', cell: (month) => money(month.amount) },
        { head: 'Book value after', class: 'n', cell: (month) => money(month.bookValue), isSpare: true },
        {
          head: '',
          class: 'acts',
          cell: (month) =>
            deed('assets:depreciate', postWords(month.periodEnd, month.postOn), () => charge(month, byHand), 'sm'),
        },
      ],
    })}
    <div class="panel-foot">
      <span>Each charge is dated the month end it belongs to${due.some(isLate) && ', or the first open day where that is closed'}.</span>
      ${deed('assets:depreciate', `Post all ${due.length}`, () => postAll(due, byHand), 'primary')}
    </div>`,
  )
}

/** Whether the books are closed through the end of the month. */
const isLate = ({ periodEnd, postOn }: DueMonth): boolean => postOn !== periodEnd

const post = ({ assetId, periodEnd, postOn }: DueMonth) =>
  api('assets:depreciate', { assetId, periodEnd, date: postOn })

async function charge(month: DueMonth, byHand: DueMonth[]): Promise<void> {
  if (!(await mayCharge([month], byHand))) return
  await post(month)
  await done(`Charged, dated ${month.postOn}.`)
}

async function postAll(due: DueMonth[], byHand: DueMonth[]): Promise<void> {
  if (!(await mayCharge(due, byHand))) return
  await postInTurn(due, {
    post,
    name: ({ name, periodEnd }) => `${name} of ${periodEnd}`,
    done: `Charged ${counted(due.length, 'month')}, each dated where it belongs.`,
  })
}

/** Asks before months are charged that an entry in the journal has charged already. */
async function mayCharge(months: DueMonth[], byHand: DueMonth[]): Promise<boolean> {
  const twice = byHand.filter((covered) =>
    months.some(({ assetId, periodEnd }) => assetId === covered.assetId && periodEnd === covered.periodEnd),
  )
  if (!twice.length) return true
  const amount = money(sumOf(twice, (month) => month.amount))
  const question = `${amount} of this was posted in the journal already, and would be charged a second time. Cancel, and press "Count it" first.`
  return confirmBox(question, { yes: 'Charge it twice', danger: true })
}

/** An accountant's yearly sum may be some cents off the months that it was for. Nothing is behind because of it. */
const isBehind = ({ id, behind }: Register['rows'][number], due: DueMonth[]): boolean =>
  behind !== 0 && due.some(({ assetId }) => assetId === id)

const listOf = ({ rows, totals }: Register, due: DueMonth[]): Markup =>
  list({
    label: 'The register',
    rows,
    columns: [
      {
        head: 'Asset',
        cell: ({ name, disposed }) =>
          disposed ? tagged(html`<span class="dim">${name}</span>`, pill(`disposed ${disposed}`)) : name,
      },
      { head: 'Acquired', class: 'mono', cell: (asset) => asset.acquired, isSpare: true },
      { head: 'How', class: 'state dim', cell: ({ method }) => METHOD_LABEL[method] ?? method, isSpare: true },
      { head: 'Cost', class: 'n', cell: (asset) => money(asset.cost), total: money(totals.cost) },
      {
        head: 'Depreciation',
        class: 'n',
        cell: (asset) => money(asset.accumulated),
        total: money(totals.accumulated),
        isSpare: 'later',
      },
      { head: 'Book value', class: 'n', cell: (asset) => money(asset.bookValue), total: money(totals.bookValue) },
      {
        head: '',
        class: 'state',
        cell: (asset) => isBehind(asset, due) && pill(`${moneyIfAny(asset.behind)} behind`, 'warn'),
      },
    ],
    open: ({ id }) => opens(showAsset, id),
    empty: empty(
      'Nothing recorded yet.',
      'Anything you bought that lasts more than a year (a mower, a trailer, a laptop) belongs here rather than in an expense account. Recording it does not post anything: the purchase was already posted when you paid for it.',
    ),
  })
