/** The switch of the local API, through which other programs on this computer use the books. */
import type { Answer } from '../../api'
import { api, booksComputer, deed, done, html, type Markup, state } from '../frame'

export const serverBar = ({ running, url }: Answer<'api:serverStatus'>): Markup => html`<div class="rp-bar">
  <b>The local API is ${running ? 'on' : 'off'}</b> <span class="dim">${running ? whereOf(url) : 'nothing is listening'}</span>
  ${running ? deed('api:serverStop', 'Turn it off', turnOff) : deed('api:serverStart', 'Turn it on', turnOn, 'primary')}
</div>`

/** The address is shown only on the computer where the API runs, since it works nowhere else. */
const whereOf = (url: string): string => (state.host ? `on ${booksComputer()}, for programs there` : url)

async function turnOn(): Promise<void> {
  await api('api:serverStart', {})
  await done('The local API is on.')
}

async function turnOff(): Promise<void> {
  await api('api:serverStop')
  await done('Off. Your assistant will stop being able to reach the books.')
}
