/** The Overview's part on receipts: how much of the spending has one, and the largest amounts without. */
import type { Answer } from '../../api'
import {
  api,
  apiIfMay,
  ask,
  counted,
  deed,
  done,
  empty,
  here,
  html,
  type Markup,
  mayAsk,
  money,
  need,
  overview,
  part,
  selectField,
  table,
} from '../frame'

type Missing = Answer<'docs:missing'>[number]

const CHASED_MAX = 12

const AMOUNTS = [
  { value: 2500, words: 'over 25.00' },
  { value: 7500, words: 'over 75.00' },
  { value: 25_000, words: 'over 250.00' },
  { value: 1, words: 'everything' },
]

const amounts = selectField('Which amounts', AMOUNTS, 7500)
const chased = part(async () => {
  const thresholdCents = amounts.value
  const missing = await api('docs:missing', { thresholdCents, limit: CHASED_MAX })
  return missing.length ? chaseList(missing) : nothingToChase(thresholdCents)
})
amounts.whenChanged(chased.refresh)

overview.below = () =>
  mayAsk('docs:missing') &&
  html`<section class="panel chase">
  <div class="panel-bar"><h3>Still needs a receipt</h3><span class="grow"></span>${amounts}</div>
  ${chased}
</section>`

overview.receipts = async () => {
  const coverage = await apiIfMay('docs:coverage')
  if (!coverage) return {}
  const { missing, percent } = coverage
  return {
    waiting: missing
      ? [
          {
            title: `${counted(missing, 'transaction')} without a receipt`,
            detail: `${percent}% of what needs one has one`,
            open: here(() => need('.chase').scrollIntoView({ behavior: 'smooth' })),
          },
        ]
      : [],
    beside: html`<section class="tile">
      <h3>Receipts on file</h3>
      <b class="figure">${percent}%</b>
      <span class="track"><i style="width:${percent}%"></i></span>
      <span class="under">${missing ? `${missing} still needed` : 'Every one that needs a receipt has one'}</span>
    </section>`,
  }
}

const chaseList = (missing: Missing[]): Markup =>
  table({
    label: 'Still needs a receipt',
    rows: missing,
    columns: [
      { head: 'Date', class: 'mono', cell: (entry) => entry.entry_date },
      { head: 'What', cell: (entry) => entry.memo || '—' },
      { head: 'Amount', class: 'n', cell: (entry) => money(entry.amount_cents) },
      {
        head: '',
        class: 'acts',
        cell: (entry) =>
          html`${deed('docs:attach', 'Attach file', () => attachTo(entry), 'sm')}
            ${deed('docs:paper', html`<span title="Record that a paper receipt is filed, without scanning it">Paper</span>`, () => recordPaper(entry), 'sm')}`,
      },
    ],
  })

const nothingToChase = (thresholdCents: number): Markup =>
  empty(
    'Nothing to chase.',
    `No expense or purchase over ${money(thresholdCents)} is missing a receipt. Money coming in is not counted, because you do not keep a receipt for your own sale.`,
  )

const recordOf = ({ entry_id, entry_date }: Missing) =>
  ({ targetType: 'entry', targetId: entry_id, date: entry_date }) as const

async function attachTo(entry: Missing): Promise<void> {
  const filed = await api('docs:attach', recordOf(entry))
  if (filed) await done(`Filed ${counted(filed.length, 'document')}.`)
}

async function recordPaper(entry: Missing): Promise<void> {
  const month = new Date().toLocaleDateString('en', { month: 'long', year: 'numeric' })
  const note = await ask('Where is the paper receipt filed?', `Paper file, ${month}`)
  if (note === null) return
  await api('docs:paper', { ...recordOf(entry), note })
  await done('Recorded as filed on paper.')
}
