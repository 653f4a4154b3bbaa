/** What a careful bookkeeper would question about an entry, said while it is being typed. It never stops the posting. */
import type { EntryDraft } from '../../core/ledger/warnings'
import { api, draw, finding, html } from '../frame'

const PAUSE_MS = 400

/** Asks whenever the person pauses in the form, and shows the newest answer in the box. */
export function watchWarnings(form: HTMLElement, box: HTMLElement, readDraft: () => EntryDraft): void {
  let pause: ReturnType<typeof setTimeout> | undefined

  async function check(): Promise<void> {
    if (!box.isConnected) return
    const asked = pause
    try {
      const draft = readDraft()
      const isBlank = !draft.memo?.trim() && !draft.lines?.length
      const warnings = isBlank ? [] : await api('entry:check', draft)
      if (asked !== pause) return
      draw(box, html`${warnings.map(({ severity, message, detail }) => finding(severity, message, detail))}`)
    } catch {
      // The entry can be posted all the same, so what was said before may stand.
    }
  }
  const schedule = () => {
    clearTimeout(pause)
    pause = setTimeout(check, PAUSE_MS)
  }

  for (const change of ['input', 'change', 'click']) form.addEventListener(change, schedule)
  schedule()
}
