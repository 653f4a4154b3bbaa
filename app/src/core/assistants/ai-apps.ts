/** The AI apps that can be connected to the books, each with the settings that it needs. */
import { join } from 'node:path'

/** The folders in which programs keep their settings on this computer. */
export interface Places {
  home: string
  appData: string
  localAppData: string
}

/** What an app's settings have to contain. */
export interface Connection {
  /** The app's key to the local API. */
  token: string
  /** The script that the app starts to reach this program. */
  script: string
  /** The command that runs the script. */
  runtime: { command: string; env?: Record<string, string> }
  /** The address of the local API. */
  url: string
}

export interface AiClient {
  id: string
  name: string
  short?: string
  /** The path of its settings file. */
  file: string
  /** How a person finds the file, or the same setting within the app. */
  where: string
  /** How it connects: it starts a program, calls an address, or uses OpenAI's function calls. */
  transport: 'stdio' | 'http' | 'openai'
  configure(connection: Connection): object | string
  /** Only for apps that this program can connect by itself. */
  install?: Installing
}

export interface Installing {
  /** The name under which the app's JSON settings list their servers; "toml" for a TOML file. */
  key: 'mcpServers' | 'servers' | 'toml'
  /** If one of these folders exists, the app is installed. */
  found(places: Places): string[]
  files(places: Places): string[]
  /** The instructions for restarting the app. */
  restart: string
}

/**
 * The settings by which an app starts the script. The key is in the environment, since everybody on a computer can see
 * a program's arguments.
 */
const serverEntry = ({ runtime, script, token }: Connection) => ({
  command: runtime.command,
  env: { ORVANE_KEY: token, ...runtime.env },
  args: [script],
})

const mcpServers = (connection: Connection) => ({ mcpServers: { orvane: serverEntry(connection) } })

const IS_MAC = process.platform === 'darwin'
const QUIT_IT = IS_MAC ? 'go to it and press Cmd+Q' : 'right-click its icon by the clock and choose Quit'
const endEvery = (name: string): string =>
  IS_MAC
    ? `press Cmd+Option+Esc, choose ${name} and press Force Quit`
    : `press Ctrl+Shift+Esc to open Task Manager, end every ${name} in the list`

export const CLIENTS: readonly AiClient[] = [
  {
    id: 'claude',
    name: 'Claude Desktop',
    short: 'Claude',
    file: 'claude_desktop_config.json',
    where: 'Claude → Settings → Developer → Edit Config',
    transport: 'stdio',
    configure: mcpServers,
    install: {
      key: 'mcpServers',
      found: ({ appData, localAppData }) => [join(appData, 'Claude'), join(localAppData, 'Claude-Data')],
      files: ({ appData }) => [join(appData, 'Claude', 'claude_desktop_config.json')],
      restart: `Quit Claude completely and open it again. Closing its window is not enough: ${QUIT_IT}. If Orvane still says Waiting, ${endEvery('Claude')}, then open Claude again.`,
    },
  },
  {
    id: 'chatgpt',
    name: 'ChatGPT desktop app (not the website)',
    short: 'ChatGPT',
    file: '~/.codex/config.toml',
    where:
      'Add it to that file, or in the ChatGPT desktop app use Settings → MCP servers → Add server → STDIO with the same command and arguments. ChatGPT in a browser or on a phone cannot reach a program on your computer',
    transport: 'stdio',
    configure: tomlBlock,
    install: {
      key: 'toml',
      found: ({ home, appData, localAppData }) => [
        join(home, '.codex'),
        join(appData, 'ChatGPT'),
        join(localAppData, 'Programs', 'ChatGPT'),
      ],
      files: ({ home }) => [join(home, '.codex', 'config.toml')],
      restart: `Quit the ChatGPT desktop app completely and open it again. If Orvane still says Waiting, ${endEvery('ChatGPT')}, then open it again. ChatGPT in a browser or on a phone cannot reach your computer, so use the desktop app.`,
    },
  },
  {
    id: 'copilot',
    name: 'GitHub Copilot in VS Code',
    short: 'Copilot',
    file: '.vscode/mcp.json',
    where: 'In your project folder, or run “MCP: Open User Configuration”',
    transport: 'stdio',
    configure: (connection) => ({ servers: { orvane: { type: 'stdio', ...serverEntry(connection) } } }),
    install: {
      key: 'servers',
      found: ({ appData }) => [join(appData, 'Code')],
      files: ({ appData }) => [join(appData, 'Code', 'User', 'mcp.json')],
      restart: 'Close VS Code and open it again, then use Copilot Chat in Agent mode.',
    },
  },
  {
    id: 'cursor',
    name: 'Cursor',
    short: 'Cursor',
    file: '~/.cursor/mcp.json',
    where: 'Cursor → Settings → MCP → Add new global MCP server',
    transport: 'stdio',
    configure: mcpServers,
    install: {
      key: 'mcpServers',
      found: ({ home }) => [join(home, '.cursor')],
      files: ({ home }) => [join(home, '.cursor', 'mcp.json')],
      restart: 'Close Cursor and open it again.',
    },
  },
  {
    id: 'gemini',
    name: 'Gemini CLI (not the Gemini app)',
    short: 'Gemini CLI',
    file: '~/.gemini/settings.json',
    where:
      'The Gemini CLI reads ~/.gemini/settings.json. The Gemini app and the Gemini website cannot reach a program on your computer',
    transport: 'stdio',
    configure: mcpServers,
    install: {
      key: 'mcpServers',
      found: ({ home }) => [join(home, '.gemini')],
      files: ({ home }) => [join(home, '.gemini', 'settings.json')],
      restart:
        'Start the Gemini CLI afresh. The Gemini app and the Gemini website cannot reach your computer, so use the CLI.',
    },
  },
  {
    id: 'http',
    name: 'Anything that connects to a URL',
    file: 'wherever that client keeps its servers',
    where:
      'For clients that connect to an address instead of starting a program, like some local-model front ends, and anything you write yourself',
    transport: 'http',
    configure: ({ url, token }) => ({
      mcpServers: { orvane: { url: `${url}/mcp`, headers: { Authorization: `Bearer ${token}` } } },
    }),
  },
  {
    id: 'openai',
    name: 'A local model, or your own script',
    file: 'not a config file',
    where:
      'For anything that does OpenAI-style function calling but not MCP. Fetch the tool definitions and pass them straight to the model',
    transport: 'openai',
    configure: ({ url, token }) => ({
      tools: `GET ${url}/api/tools`,
      authorization: `Bearer ${token}`,
      call: `POST ${url}/api/call with {"name": "<tool name>", "arguments": {...}}`,
    }),
  },
]

/** JSON's notation is valid here: TOML writes strings and lists of strings the same way. */
function tomlBlock(connection: Connection): string {
  const { command, env, args } = serverEntry(connection)
  return [
    '[mcp_servers.orvane]',
    `command = ${JSON.stringify(command)}`,
    `args = [${args.map((arg) => JSON.stringify(arg)).join(', ')}]`,
    '',
    '[mcp_servers.orvane.env]',
    ...Object.entries(env).map(([name, value]) => `${name} = ${JSON.stringify(value)}`),
    '',
  ].join('\n')
}

/** The name of the key that an app is given. */
export const keyName = ({ name, short = name }: AiClient): string => `AI: ${short}`

export function clientNamed(id: string): AiClient {
  const client = CLIENTS.find((each) => each.id === id)
  if (!client) throw new Error(`No such client: ${id}`)
  return client
}

/** The settings for an app, with instructions, for a person to copy. */
export function connectConfig({ id, name, file, where, transport, configure }: AiClient, connection: Connection) {
  const configuration = configure(connection)
  const isText = typeof configuration === 'string'
  const text = isText ? configuration : JSON.stringify(configuration, null, 2)
  return {
    id,
    name,
    file,
    where,
    transport,
    format: isText ? 'toml' : 'json',
    text,
    json: text,
    // biome-ignore lint/suspicious/noThenProperty: it is the next step in words, which no promise takes for its own
    then:
      transport === 'stdio'
        ? `Save the file, quit ${name} completely and open it again. Orvane has to be running.`
        : 'Save it. Orvane has to be running for the address to answer.',
  }
}
