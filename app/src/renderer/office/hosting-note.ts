/**
 * The line at the bottom of the sidebar that says that this computer is hosting, with its address. After a new start of
 * the program, a line above the screen says that it is not, since the others wait for it.
 */
import type { Answer } from '../../api'
import { $, actions, api, deed, done, drawStrip, guests, html, need, state } from '../frame'
import { hostAddresses } from './addresses'

actions.drawHostingFoot = drawHostingFoot

const LOOK_AGAIN_MS = 20_000
let looking: ReturnType<typeof setInterval> | undefined

export async function drawHostingFoot(): Promise<void> {
  clearInterval(looking)
  const status = await api('host:status').catch(() => null)
  $('#hostingFoot')?.remove()
  drawStrip('hostingStrip', state.company !== null && status?.hadHosted === true && offerToHost(status))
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

const offerToHost = ({ usualPort }: Answer<'host:status'>) =>
  html`<span><b>Nobody can join from other computers until hosting is on again.</b> It ended when the program was closed.</span>
    ${deed('host:enable', 'Start hosting', () => hostOn(usualPort), 'sm')}
    ${deed('host:disable', 'Leave it off', leaveOff, 'sm')}`

/** Lets the others join on this port; null for the usual one. */
export async function hostOn(port: number | null): Promise<void> {
  await api('host:enable', { port })
  await drawHostingFoot()
  await done('Hosting. The others can join now.')
}

async function leaveOff(): Promise<void> {
  await api('host:disable')
  await drawHostingFoot()
}
