/**
 * How far printed cheques are shifted to fit the paper. This depends on the printer, so it is stored on this computer
 * and not in the books.
 */
import { amountField, form, html, note } from '../frame'

const KEPT_AS = 'vx.chequeOffsets'

/** In millimetres. */
interface Alignment {
  offsetX: number
  offsetY: number
}

/** The stored shift; 0 when there is none. */
export function alignment(): Alignment {
  try {
    return { offsetX: 0, offsetY: 0, ...JSON.parse(localStorage.getItem(KEPT_AS) ?? '{}') }
  } catch {
    return { offsetX: 0, offsetY: 0 }
  }
}

export async function alignmentForm(): Promise<void> {
  const kept = alignment()
  // Amount fields, since they accept decimals and negative values. They hold hundredths of a millimetre.
  const right = amountField('To the right, mm', kept.offsetX * 100, { blank: 0 })
  const down = amountField('Down, mm', kept.offsetY * 100, { blank: 0 })
  await form({
    title: 'Line up the printer',
    body: html`<div class="row2">${right} ${down}</div>
      ${note(
        'Print a run on plain paper and hold it against the cheques. Then type by how many millimetres the text has to move. With a minus it moves to the left, or up.',
      )}`,
    yes: 'Save',
    async submit() {
      localStorage.setItem(KEPT_AS, JSON.stringify({ offsetX: right.value / 100, offsetY: down.value / 100 }))
    },
    done: 'Saved for the printer of this computer.',
  })
}
alignmentForm.comesTo = 'checks:print' as const
