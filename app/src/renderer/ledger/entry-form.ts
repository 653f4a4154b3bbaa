/** The form for typing a journal entry without touching the mouse. A posted entry is corrected in the same form. */
import type { Answer } from '../../api'
import type { EntryLine } from '../../core/ledger/journal'
import { actions, api, CTRL, dateField, entryDay, form, html, read, textField } from '../frame'
import { handOnJob } from '../jobs/tags'
import { entryLines, isWhole } from './entry-lines'
import { entryWarnings } from './entry-warnings'

/** A posted entry, to be typed again as it should have been. */
interface CorrectionPreset {
  date: string
  memo: string
  lines: EntryLine[]
  correctingId: number
  /** Whether its own day still takes entries. Then it is taken back there, whatever day the new one gets. */
  isOpen: boolean
}

/** Tells whether something was posted. */
export async function entryForm(preset?: CorrectionPreset): Promise<boolean> {
  const id = preset?.correctingId
  const reverseOn = preset?.isOpen ? preset.date : null
  const head = {
    date: dateField('Date', preset?.date ?? entryDay(), { placeholder: 't, 10/5, 2026-10-05' }),
    memo: textField('Memo', preset?.memo, { placeholder: 'What this was' }),
  }
  const lines = entryLines(preset?.lines)
  const entry = () => ({
    ...read(head),
    lines: lines.typed
      // What carries no amount is no line of the entry.
      .filter(({ debit, credit }) => debit !== 0 || credit !== 0)
      // A line that stays on its account keeps its class.
      .map(({ was, ...line }) => ({ ...line, classId: line.accountId === was?.account_id ? was.class_id : null })),
  })
  const posted = await form({
    title: id ? 'Correct entry' : 'New journal entry',
    body: html`<div class="row">${head.date} ${head.memo}</div>
      ${lines} ${entryWarnings(() => ({ ...entry(), excludeEntryId: id }))}`,
    hint: `${CTRL}+Enter to post`,
    yes: 'Post',
    isReady: () => isWhole(lines.lines),
    submit: async () => (id ? api('entries:correct', { id, ...entry(), reverseOn }) : api('entries:post', entry())),
    done: (result) => (typeof result === 'object' && preset ? corrected(preset, result) : 'Posted.'),
  })
  return posted !== null
}
/** What took the entry back, and what stands in its place, are for the same job. */
async function corrected({ lines }: CorrectionPreset, { reversalId, replacementId }: Answer<'entries:correct'>) {
  await handOnJob(lines, [reversalId, replacementId])
  return 'Corrected.'
}

entryForm.comesTo = 'entries:post' as const

actions.entryForm = entryForm
