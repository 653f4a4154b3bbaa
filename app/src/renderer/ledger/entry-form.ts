/** The form for typing a journal entry without touching the mouse. A posted entry is corrected in the same form. */
import type { EntryLine } from '../../core/ledger/journal'
import { actions, api, dateField, form, html, read, textField } from '../frame'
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
    date: dateField('Date', preset?.date, { placeholder: 't, 10/5, 2026-10-05' }),
    memo: textField('Memo', preset?.memo, { placeholder: 'What this was' }),
  }
  const lines = entryLines(preset?.lines)
  const entry = () => ({
    ...read(head),
    // What carries no amount is no line of the entry.
    lines: lines.typed.filter(({ debit, credit }) => debit !== 0 || credit !== 0),
  })
  const posted = await form<unknown>({
    title: id ? 'Correct entry' : 'New journal entry',
    body: html`<div class="row">${head.date} ${head.memo}</div>
      ${lines} ${entryWarnings(() => ({ ...entry(), excludeEntryId: id }))}`,
    hint: 'Ctrl+Enter to post',
    yes: 'Post',
    isReady: () => isWhole(lines.lines),
    submit: () => (id ? api('entries:correct', { id, ...entry(), reverseOn }) : api('entries:post', entry())),
    done: id ? 'Corrected.' : 'Posted.',
  })
  return posted !== null
}
entryForm.comesTo = 'entries:post' as const

actions.entryForm = entryForm
