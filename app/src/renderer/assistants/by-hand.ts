/** Connecting an app by hand: the local API's switch, a key, and the text for the app's settings. */
import type { Answer } from '../../api'
import {
  actions,
  api,
  button,
  copied,
  type Drawable,
  deed,
  here,
  html,
  IS_MAC,
  linky,
  type Markup,
  note,
  opens,
  part,
  selectField,
  textField,
  toast,
} from '../frame'
import { serverBar } from '../local-api/server-bar'

type Server = Answer<'api:serverStatus'>
type Key = Answer<'api:tokens'>[number]

/** Makes the function that draws this section. Typed text is kept when it is drawn again. */
export async function connectingByHand(): Promise<(server: Server, keys: Key[]) => Markup> {
  const clients = await api('api:clients')
  const client = selectField(
    'Which app',
    clients.map(({ id, name }) => ({ value: id, words: name })),
  )
  const key = textField('Paste the key you were given', '', {
    placeholder: 'vxk_…',
    hint: 'A key is shown once, so use one that you still have.',
    typing: () => configuration.refresh(),
  })
  const configuration = part(async () => {
    const token = key.value.trim()
    return token ? configurationOf(client.value, token) : html`<p class="dim">Where it goes will appear here.</p>`
  })
  client.whenChanged(configuration.refresh)

  return (server, keys) => html`${serverBar(server)}
    <p class="dim">It listens on this machine only, not your office network, not the internet. ${server.tools} tools, of which ${server.writingTools} can change the books.</p>
    ${keys.length ? html`<div class="row2">${client} ${key}</div> ${configuration}` : noKeyNote()}`
}

const noKeyNote = (): Markup =>
  note(
    html`<b>No key yet.</b> A key is what the assistant signs in with, and its scopes are what it may do. Give it only reads and you get an assistant that writes reports and cannot touch the books. ${linky('Issue one', opens(actions.connectionsForm))}`,
    'warn',
  )

async function configurationOf(client: string, token: string): Promise<Drawable> {
  const { text, file, where, then } = await api('api:connect', { client, token })
  const settings = copied('Put this in that file', text)
  return html`<p><b>${file}</b>: ${where}.<br><span class="dim">${then}</span></p>
    ${settings}
    ${client === 'claude' && deed('api:addToClaude', 'Add it to Claude for me', () => addToClaude(token), 'primary')}
    ${button('Copy it', here(settings.copy))}`
}

async function addToClaude(token: string): Promise<void> {
  const { files } = await api('api:addToClaude', { token })
  const kept = files.some(({ backedUp }) => backedUp) ? ', with a backup of its old settings beside them' : ''
  const way = IS_MAC ? 'with Cmd+Q' : 'from its icon by the clock'
  toast(`Added to Claude${kept}. Quit Claude completely, ${way}, and open it again.`)
}
