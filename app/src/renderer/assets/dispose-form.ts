/** The dialog that records that an asset was sold or scrapped. */
import type { AssetView } from '../../core/assets/assets'
import {
  amountField,
  api,
  bankAccounts,
  byCode,
  dateField,
  form,
  html,
  money,
  note,
  read,
  selectField,
  usualBank,
} from '../frame'

export async function disposeForm({ id, name }: AssetView): Promise<void> {
  const into = byCode(bankAccounts())
  const typed = {
    date: dateField('When'),
    proceeds: amountField('What you got for it', 0, { blank: 0 }),
    // Without one, something can still be scrapped.
    proceedsAccountCode: into.length ? selectField('Into', into, usualBank()?.code) : null,
  }
  await form({
    title: `Disposing of ${name}`,
    body: html`<div class="row2">${typed.date} ${typed.proceeds}</div>
      ${typed.proceedsAccountCode}
      ${note(
        'The cost and the depreciation charged against it both come out of the books, and whatever is left over is the gain or the loss. Nothing is deleted: the entries stay.',
      )}`,
    yes: 'Dispose of it',
    isDanger: true,
    submit: () => api('assets:dispose', { assetId: id, ...read(typed) }),
    done: ({ gain }) =>
      gain === 0
        ? 'Disposed of, with no gain or loss.'
        : `Disposed of, at a ${gain > 0 ? 'gain' : 'loss'} of ${money(Math.abs(gain))}.`,
  })
}
disposeForm.comesTo = 'assets:dispose' as const
