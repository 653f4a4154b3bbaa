/** The line at the bottom of the sidebar that says that this computer is hosting, with its address. */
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
  // Keeps the list of connected people current, since there is no time to load it when the window is being closed.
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
