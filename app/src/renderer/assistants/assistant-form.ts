/** The dialog that connects AI apps to the books. */
import type { Answer } from '../../api'
import {
  actions,
  ago,
  api,
  apiIfMay,
  booksComputer,
  button,
  deed,
  done,
  html,
  type Markup,
  modal,
  note,
  opens,
  panel,
  pill,
  state,
  table,
} from '../frame'
import { connectingByHand } from './by-hand'
import { folding } from './folding'
import { showSteps } from './steps'

type App = Answer<'api:apps'>[number]
type Tool = Answer<'api:tools'>[number]

/** The short name and a description of each app. */
const ABOUT: Record<string, { tile: string; line: string }> = {
  claude: { tile: 'Cl', line: "Anthropic's desktop app." },
  chatgpt: { tile: 'GPT', line: "OpenAI's desktop app. The website and the phone app cannot connect." },
  copilot: { tile: 'Co', line: 'Copilot Chat inside VS Code.' },
  cursor: { tile: 'Cu', line: 'The Cursor code editor.' },
  gemini: { tile: 'Ge', line: "Google's command-line assistant. The Gemini app cannot connect." },
}

actions.assistantForm = assistantForm

async function assistantForm(): Promise<void> {
  const byHand = await connectingByHand()
  const [others, abilities] = [folding(), folding()]
  await modal(async () => {
    const [server, keys, tools, apps = []] = await Promise.all([
      api('api:serverStatus'),
      api('api:tokens'),
      api('api:tools'),
      apiIfMay('api:apps'),
    ])
    const here = apps.filter(({ found, connected }) => found || connected)
    const missing = apps.filter((app) => !here.includes(app))
    return {
      title: 'Connect an AI assistant',
      body: html`<p>Let the AI you already use read your books and do the typing. It runs in your own app, on your own account. Orvane has no AI of its own, and nothing about your books leaves ${booksComputer()}.</p>
        ${here.length > 0 && appsPanel('On this computer', here)}
        ${missing.length > 0 && appsPanel(here.length ? 'Not found on this computer' : 'Pick your AI', missing)}
        ${apps.length > 0 && html`<p class="dim">One press each. There is nothing to copy or paste.</p>`}
        ${
          state.host
            ? note(`An AI app works with these books only on ${booksComputer()}. Open this dialog there.`)
            : others('Another app, or setting it up by hand', byHand(server, keys))
        }
        ${abilities('What it will be able to do', toolsTable(tools))}`,
      buttons: button('Keys and webhooks', opens(actions.connectionsForm)),
    }
  })
}
assistantForm.comesTo = 'api:issue' as const

const appsPanel = (title: string, apps: App[]): Markup =>
  panel(
    title,
    table({
      label: title,
      rows: apps,
      columns: [
        { head: '', cell: nameOf },
        { head: '', class: 'state', cell: stateOf },
        { head: '', class: 'acts', cell: connectButton },
      ],
    }),
  )

const nameOf = ({ id, name, short, found, connected, calls, lastUsed, isStranded, isElsewhere }: App): Markup => {
  const { tile, line } = ABOUT[id] ?? { tile: short.slice(0, 2), line: name }
  const waiting = `Set up, but ${short} has not reached Orvane yet. Quit it completely and open it again.`
  const lost = 'What it starts to reach Orvane is no longer in its place. Connect it again.'
  const elsewhere = 'It is connected to the books of another company. Connect it again to use it with these.'
  const now = isElsewhere ? elsewhere : isStranded ? lost : calls ? `Working. Last used ${ago(lastUsed)}.` : waiting
  return html`<span class="ai-app ${!found && !connected && 'dim'}"><i aria-hidden="true">${tile}</i>
    <span><b>${short}</b><br><span class="small">${connected || isElsewhere ? now : line}</span></span></span>`
}

const stateOf = ({ connected, calls, isStranded, isElsewhere }: App): Markup | false =>
  isElsewhere
    ? pill('Other books', 'warn')
    : connected && (isStranded ? pill('Lost', 'warn') : calls ? pill('Working', 'ok') : pill('Waiting', 'warn'))

const connectButton = (app: App): Markup =>
  deed(
    'api:connectApp',
    app.connected ? 'Connect again' : 'Connect',
    () => connect(app),
    app.found && !app.connected ? 'sm primary' : 'sm',
  )

async function connect({ id }: App): Promise<void> {
  const { name, restart } = await api('api:connectApp', { client: id })
  await done(`The settings of ${name} are written.`)
  await showSteps(id, name, restart)
}

const toolsTable = (tools: Tool[]): Markup =>
  table({
    label: 'What it will be able to do',
    rows: tools,
    columns: [
      { head: 'Tool', class: 'mono', cell: ({ name }) => html`<span class="code">${name}</span>` },
      { head: 'What it does', cell: ({ about }) => about },
      { head: '', class: 'state', cell: ({ writes }) => (writes ? pill('writes', 'warn') : pill('reads')) },
    ],
  })
