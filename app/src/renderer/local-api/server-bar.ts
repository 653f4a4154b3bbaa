/** The switch of the local API, through which other programs on this computer reach the books. */
import type { Answer } from '../../api'
import { api, deed, done, html, type Markup } from '../frame'

export const serverBar = ({ running, url }: Answer<'api:serverStatus'>): Markup => html`<div class="rp-bar">
  <b>The local API is ${running ? 'on' : 'off'}</b> <span class="dim">${running ? url : 'nothing is listening'}</span>
  <span class="grow"></span>
  ${running ? deed('api:serverStop', 'Turn it off', turnOff) : deed('api:serverStart', 'Turn it on', turnOn, 'primary')}
</div>`

async function turnOn(): Promise<void> {
  await api('api:serverStart', {})
  await done('The local API is on.')
}

async function turnOff(): Promise<void> {
  await api('api:serverStop')
  await done('Off. Your assistant will stop being able to reach the books.')
}
