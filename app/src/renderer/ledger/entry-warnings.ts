/** What a careful bookkeeper would question about an entry, said while it is being typed. It never stops the posting. */
import type { EntryDraft } from '../../core/ledger/warnings'
import { api, draw, finding, html } from '../frame'

const PAUSE_MS = 400

/** Gives the function to call after every change. It asks once the person pauses, and only the newest answer shows. */
export function watchWarnings(box: HTMLElement, readDraft: () => EntryDraft): () => void {
  let pause: ReturnType<typeof setTimeout> | undefined

  async function check(): Promise<void> {
    const draft = readDraft()
    if (!draft.memo?.trim() && !draft.lines?.length) {
      draw(box, html``)
      return
    }
    const asked = pause
    try {
      const warnings = await api('entry:check', draft)
      if (asked !== pause) return
      draw(box, html`${warnings.map(({ severity, message, detail }) => finding(severity, message, detail))}`)
    } catch {
      // The entry can be posted all the same, so what was said before may stand.
    }
  }

  return () => {
    clearTimeout(pause)
    pause = setTimeout(check, PAUSE_MS)
  }
}
