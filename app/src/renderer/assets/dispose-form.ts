/** The dialog for an asset that was sold or scrapped. Depreciation that is due by then is posted first. */
import type { AssetView } from '../../core/assets/assets'
import {
  amountField,
  api,
  bankAccounts,
  byCode,
  counted,
  dateField,
  form,
  html,
  type Markup,
  money,
  note,
  part,
  read,
  selectField,
  usualBank,
} from '../frame'

export async function disposeForm({ id, name }: AssetView): Promise<void> {
  const into = byCode(bankAccounts())
  const typed = {
    date: dateField('When'),
    proceeds: amountField('What you got for it', 0, { blank: 0 }),
    // Without a bank account, an asset can still be scrapped.
    proceedsAccountCode: into.length ? selectField('Into', into, usualBank()?.code) : null,
  }
  const due = part(async () => (typed.date.valueIfAny ? wordsOn(await monthsDue(id, typed.date.valueIfAny)) : ''))
  typed.date.whenChanged(due.refresh)
  await form({
    title: `Disposing of ${name}`,
    body: html`<div class="row2">${typed.date} ${typed.proceeds}</div>
      ${typed.proceedsAccountCode} ${due}
      ${note(
        'The cost and the depreciation charged against it both come out of the books, and whatever is left over is the gain or the loss. Nothing is deleted: the entries stay.',
      )}`,
    yes: 'Dispose of it',
    isDanger: true,
    submit: () => api('assets:chargeAndDispose', { assetId: id, ...read(typed) }),
    done: ({ gain }) =>
      gain === 0
        ? 'Disposed of, with no gain or loss.'
        : `Disposed of, at a ${gain > 0 ? 'gain' : 'loss'} of ${money(Math.abs(gain))}.`,
  })
}
disposeForm.comesTo = 'assets:chargeAndDispose' as const

/** The months of depreciation that are due by a day, and how many of them are in the closed period. */
async function monthsDue(assetId: number, asOf: string) {
  const [due, byHand, lock] = await Promise.all([
    api('assets:due', { asOf }),
    api('assets:byHand', { asOf }),
    api('lock:get'),
  ])
  const [mine, twice] = [due, byHand].map((months) => months.filter((month) => month.assetId === assetId)) as [
    typeof due,
    typeof byHand,
  ]
  const open = mine.filter(({ periodEnd }) => periodEnd > (lock ?? ''))
  return { open: open.length, closed: mine.length - open.length, twice: twice.length, lock }
}

const wordsOn = ({ open, closed, twice, lock }: Awaited<ReturnType<typeof monthsDue>>): Markup => html`${
  open > 0 && html`<p>${counted(open, 'month')} of depreciation due by then will be charged first.</p>`
}
  ${
    closed > 0 &&
    note(
      `${counted(closed, 'month')} that ${closed === 1 ? 'was' : 'were'} never charged ${closed === 1 ? 'lies' : 'lie'} in the closed period, through ${lock}. What they would have charged stays in the gain or the loss.`,
      'warn',
    )
  }
  ${
    twice > 0 &&
    note(
      `${counted(twice, 'month')} of it ${twice === 1 ? 'was' : 'were'} posted in the journal already. Press “Count it” on the screen behind first, or that is charged twice.`,
      'warn',
    )
  }`
