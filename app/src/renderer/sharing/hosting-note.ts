/** The word at the foot of the sidebar that this computer hosts, with the address for the others. */
import { $, actions, api, guests, need } from '../frame'
import { hostAddresses } from './addresses'

actions.drawHostingFoot = drawHostingFoot

const LOOK_AGAIN_MS = 20_000
let looking: ReturnType<typeof setInterval> | undefined

export async function drawHostingFoot(): Promise<void> {
  clearInterval(looking)
  const status = await api('host:status').catch(() => null)
  $('#hostingFoot')?.remove()
  if (!status?.hosting) return
  // Who is there has to be known by the time that somebody closes the window.
  looking = setInterval(() => guests().catch(() => {}), LOOK_AGAIN_MS)
  const { office, byName } = hostAddresses(status)
  const button = document.createElement('button')
  Object.assign(button, {
    id: 'hostingFoot',
    className: 'linky foot-line',
    title: 'Other computers join with this address',
    textContent: `Hosting at ${office[0] ?? byName}`,
  })
  button.addEventListener('click', () => actions.sharingForm())
  need('.side-foot').prepend(button)
}
