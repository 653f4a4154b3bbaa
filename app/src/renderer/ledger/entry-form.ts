/** The form for a new journal entry, or for correcting one. It can be filled in without the mouse. */
import type { EntryLine } from '../../core/ledger/journal'
import { actions, api, CTRL, dateField, entryDay, form, html, read, textField } from '../frame'
import { askAboutTheRest } from './correcting'
import { entryLines, isWhole } from './entry-lines'
import { entryWarnings } from './entry-warnings'

/** The entry to correct, with which the form is filled in. */
interface CorrectionPreset {
  date: string
  memo: string
  lines: EntryLine[]
  correctingId: number
  /** Whether the entry's date is still open. The reversal then gets that date, whatever the new entry's date is. */
  isOpen: boolean
}

/** Resolves with true when something was posted. */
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
      // Lines without an amount are left out.
      .filter(({ debit, credit }) => debit !== 0 || credit !== 0)
      // A line keeps its class, on another account too. One that was added gets the class of the entry.
      .map(({ was, ...line }) => (was ? { ...line, classId: was.class_id } : line)),
  })
  const posted = await form({
    title: id ? 'Correct entry' : 'New journal entry',
    body: html`<div class="row">${head.date} ${head.memo}</div>
      ${lines} ${entryWarnings(() => ({ ...entry(), excludeEntryId: id }))}`,
    hint: `${CTRL}+Enter to post`,
    yes: 'Post',
    isReady: () => isWhole(lines.lines),
    async submit() {
      if (!id) return api('entries:post', entry())
      await askAboutTheRest({ ...entry(), excludeEntryId: id })
      return api('entries:correct', { id, ...entry(), reverseOn, keepsJob: true })
    },
    done: id ? 'Corrected.' : 'Posted.',
  })
  return posted !== null
}
entryForm.comesTo = 'entries:post' as const

actions.entryForm = entryForm
