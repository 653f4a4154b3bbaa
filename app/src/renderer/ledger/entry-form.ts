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
import { filledLines, lineEditor, wireLines } from './entry-lines'
import { watchWarnings } from './entry-warnings'

/** A posted entry, to be typed again as it should have been. */
interface CorrectionPreset {
  date: string
  memo: string
  lines: EntryLine[]
  correctingId: number
}

export function entryForm(preset?: CorrectionPreset): void {
  const sheet = modal(
    preset ? 'Correct entry' : 'New journal entry',
    html`<div class="entry-head">
        ${field('Date', dateInput('entryDate', preset?.date ?? today(), { placeholder: 't, 10/5, 2026-10-05' }))}
        ${field('Memo', textInput('entryMemo', preset?.memo, { placeholder: 'What this was' }))}
      </div>
      ${lineEditor(preset?.lines)}
      <div id="warnings" role="status"></div>`,
    html`<span class="left">Ctrl+Enter to post</span>
      <button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="post">Post</button>`,
  )
  const body = need('.sheet-body', sheet)
  wireLines(body)
  watchWarnings(body, need('#warnings'), () => ({
    date: dateOf('#entryDate'),
    memo: value('#entryMemo'),
    lines: filledLines(),
    excludeEntryId: preset?.correctingId,
  }))
  onClick('#post', () => post(preset?.correctingId))
}

actions.entryForm = () => entryForm()

async function post(correctingId?: number): Promise<void> {
  const entry = { date: dateOf('#entryDate'), memo: value('#entryMemo'), lines: filledLines() }
  if (correctingId) await run('entries:correct', { id: correctingId, ...entry })
  else await run('entries:post', entry)
  finishOn('journal', correctingId ? 'Corrected.' : 'Posted.')
}
