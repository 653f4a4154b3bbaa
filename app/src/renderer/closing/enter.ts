/** Enter in a field that asks for something to look at. */
import { type Markup, whenDrawn } from '../frame'

/** Stands in the tag around such fields: Enter asks, where it would otherwise do what the dialog is for. */
export const whenEntered = (ask: () => Promise<void>): Markup =>
  whenDrawn((place) =>
    place.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return
      event.preventDefault()
      ask()
    }),
  )
