/** The word at the foot of the sidebar that this computer hosts, with the address for the others. */
import { $, actions, api, need } from '../frame'
import { hostAddresses } from './addresses'

actions.drawHostingFoot = drawHostingFoot

export async function drawHostingFoot(): Promise<void> {
  const status = await api('host:status').catch(() => null)
  $('#hostingFoot')?.remove()
  if (!status?.hosting) return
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
