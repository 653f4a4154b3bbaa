/** What reaches the bank. */
import { actions, draw, empty, html, need, newPage, screens } from '../frame'

screens.banking = async () => {
  const page = newPage()
  const drawDeposits = await actions.deposits?.()
  page.draw(html`<div id="bankDeposits"></div>`)
  const place = need('#bankDeposits')
  drawDeposits?.(place)
  if (place.childElementCount) return
  draw(
    place,
    html`<section class="panel">
      ${empty(
        'Nothing waits to be banked.',
        'A payment that you hold until it is deposited waits here, until it goes to the bank.',
      )}
    </section>`,
  )
}
