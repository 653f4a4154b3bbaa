/**
 * A document on its way from its form into the books, in several steps. What went through is not done again: after a
 * failure the next press goes on with the document that is there.
 */
import { $, draw, need, note, redraw } from '../frame'

/** Gives a function that takes a step once, whoever asks for it and how often. Only a step that failed is taken again. */
export function once<Result>(step: () => Promise<Result>): () => Promise<Result> {
  let taken: Promise<Result> | null = null
  return async () => {
    taken ??= step()
    try {
      return await taken
    } catch (failure) {
      taken = null
      throw failure
    }
  }
}

/**
 * What is written cannot be typed over: the form, if it is still open, says how far the document came. Such a form keeps
 * its fields in `#typed`, has room for the word in `#reached`, and a button `#saveDraft` beside the primary one.
 */
export function keepAsWritten(reached: string): void {
  const typed = $('#typed')
  if (typed) {
    typed.inert = true
    need<HTMLButtonElement>('#saveDraft').disabled = true
    draw(need('#reached'), note(reached, 'warn'))
    // The keyboard was in what is typed, and the next press may come from it.
    need('#sheet .btn.primary').focus()
  }
  redraw()
}
