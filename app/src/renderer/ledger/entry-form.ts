/** The form for typing a journal entry without touching the mouse. A posted entry is corrected in the same form. */
import type { EntryLine } from '../../core/ledger/journal'
import {
  actions,
  dateInput,
  dateOf,
  field,
  finishOn,
  html,
  modal,
  need,
  onClick,
  run,
  textInput,
  today,
  value,
} from '../frame'
import { drawLines } from './entry-lines'
import { watchWarnings } from './entry-warnings'

/** A posted entry, to be typed again as it should have been. */
interface CorrectionPreset {
  date: string
  memo: string
  lines: EntryLine[]
  correctingId: number
}

export function entryForm(preset?: CorrectionPreset): void {
  modal(
    preset ? 'Correct entry' : 'New journal entry',
    html`<div class="entry-head">
        ${field('Date', dateInput('entryDate', preset?.date ?? today(), { placeholder: 't, 10/5, 2026-10-05' }))}
        ${field('Memo', textInput('entryMemo', preset?.memo, { placeholder: 'What this was' }))}
      </div>
      <div id="lines"></div>
      <div id="warnings" role="status"></div>`,
    html`<span class="left">Ctrl+Enter to post</span>
      <button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="post">Post</button>`,
  )
  const readLines = drawLines(need('#lines'), preset?.lines)
  const readEntry = () => ({ date: dateOf('#entryDate'), memo: value('#entryMemo'), lines: readLines() })
  const id = preset?.correctingId
  watchWarnings(need('.sheet-body'), need('#warnings'), () => ({ ...readEntry(), excludeEntryId: id }))
  onClick('#post', async () => {
    if (id) await run('entries:correct', { id, ...readEntry() })
    else await run('entries:post', readEntry())
    finishOn('journal', id ? 'Corrected.' : 'Posted.')
  })
}

actions.entryForm = () => entryForm()
