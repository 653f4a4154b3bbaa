/** What reaches the bank. */
import { actions, draw, empty, html, need, newPage, screens } from '../frame'

screens.banking = async () => {
  const page = newPage()
  page.draw(html`<div id="bankDeposits"></div>`)
  const place = need('#bankDeposits')
  await actions.drawDeposits?.(place)
  if (place.childElementCount) return
  draw(
    place,
    empty(
      'Nothing waits to be banked.',
      'A payment that you hold until it is deposited waits here, until it goes to the bank.',
    ),
  )
}
