/**
 * Decides where this computer works: in its own books, as the host of others, or in the books of a host that it has
 * joined.
 */
import { hostname } from 'node:os'
import type { Api } from '../api'
import type { CompanyInfo } from '../api/engine'
import type { HostOperations } from '../api/host-operations'
import { asksForFiles, bringsFile, isOfThisComputer, needsThisComputer, opensPage } from '../core/access/operations'
import { connectedDevices } from '../core/access/sessions'
import { sentenceOf } from '../core/failures'
import { shaOfText } from '../core/fingerprint'
import { type Holder, takeOver } from '../core/folder/lock'
import type { FilesQuestion, Host } from '../core/host'
import { parsed, textOf } from '../core/input'
import { installationId, readSettings, writeSettings } from '../core/installation/settings'
import { textIn } from '../core/services/reaching'
import { receivedFiles } from './crossing-files'
import { type HostServer, startHost } from './host-server'
import { findHosts, lanAddresses, probe } from './lan'
import { type Acquaintance, type Calling, remoteHandle, sendFiles } from './remote-calls'

export const DEFAULT_PORT = 7824
const JOIN_PROBE_MS = 5000

export interface Office {
  /** This computer's name. */
  machine: string
  operations: HostOperations
  /** Runs an operation in the books that this computer works in: its own, or those of the host. */
  callEngine: Calling
  /** Stops hosting, and removes the files that a host has sent. */
  close(): Promise<void>
}

interface Place {
  hosting?: { port: number } | null
  joined?: { address: string } | null
}

/** The name and id by which other computers know this one when it uses a company's folder. */
export function thisComputer(host: Pick<Host, 'configDir'>): Holder {
  const machine = hostname() || 'a computer'
  const id = installationId(host)
  // macOS may rename a computer in each network, so the id stands alone there. Elsewhere a person's settings can be
  // shared by several computers, which only their names tell apart.
  const known = process.platform === 'darwin' ? id : `${id} ${machine}`
  return { machine, installation: id && shaOfText(known) }
}

export function openOffice(api: Api, host: Host, computer: Holder): Office {
  const { machine } = computer
  let server: HostServer | null = null
  let joinedHost: Acquaintance = {}
  const received = receivedFiles(host)

  const place = (): Place => Object(parsed(readSettings(host, 'multiuser.json')))
  const move = (to: Place) => {
    writeSettings(host, 'multiuser.json', `${JSON.stringify({ ...place(), ...to }, null, 2)}\n`)
  }
  const stopHosting = async () => {
    const stopping = server
    server = null
    await stopping?.stop()
  }

  /** Lets the person at this computer choose files for a call, and uploads them to the host. */
  const chooseFor = async ({ title, kind, extensions }: FilesQuestion, address: string, token?: string | null) => {
    const endings = Array.isArray(extensions) ? extensions.map(textIn) : []
    const question = { title: textIn(title), kind: textIn(kind), extensions: endings }
    return sendFiles(address, (await host.chooseFiles(question)) ?? [], token)
  }

  /**
   * Runs operations on a host. What it sends to be opened or asked here counts only where the operation is made for
   * that, which a person has pressed a button for: any program may pass for a host.
   */
  const callingHost =
    (address: string): Calling =>
    async (name, payload, token, mark) => {
      const ask = remoteHandle(address, joinedHost)
      const first = await ask(name, payload, token, mark)
      const last =
        first.wanted && asksForFiles(name)
          ? await ask(name, payload, token, mark, await chooseFor(first.wanted, address, token))
          : first
      const { files, page, wanted, ...reply } = last
      try {
        if (files && bringsFile(name)) received.open(files)
        // This computer decides by its own rules whether an address may be opened.
        if (page && opensPage(name)) await host.openExternal?.(page)
      } catch (error) {
        return { ok: false, error: `That is done, but it could not be shown on this computer. ${sentenceOf(error)}` }
      }
      if (reply.ok && name === 'company:current') joinedHost.company = (reply.data as CompanyInfo | null)?.dir
      return reply
    }

  const operations: HostOperations = {
    async 'host:status'() {
      const company = (await api.call('company:current')) as CompanyInfo | null
      return {
        machine,
        hosting: server && { port: server.port },
        addresses: lanAddresses(),
        joined: place().joined ?? null,
        defaultPort: DEFAULT_PORT,
        devices: server && api.db ? connectedDevices(api.db) : [],
        folderHeldBy: company?.folderHeldBy ?? null,
      }
    },

    async 'host:enable'({ port }) {
      if (server) return { port: server.port, already: true }
      const { seenAt, folderMessage } = ((await api.call('company:current')) ?? {}) as Partial<CompanyInfo>
      if (seenAt) {
        throw new Error(`These books can only be looked at here, so they are not shared from here. ${folderMessage}`)
      }
      server = await startHost({ api, name: machine, port: Number(port) || DEFAULT_PORT })
      move({ hosting: { port: server.port } })
      return { port: server.port }
    },

    async 'host:disable'() {
      await stopHosting()
      move({ hosting: null })
      return true
    },

    'host:find': ({ port }) => findHosts({ port: Number(port) || DEFAULT_PORT }),

    async 'host:join'({ address }) {
      const typed = textOf(address).trim()
      if (!typed) throw new Error(`An address is needed, like 192.168.1.20:${DEFAULT_PORT}`)
      const asked = Date.now()
      if (!(await probe(typed, JOIN_PROBE_MS))) {
        // A computer without a host refuses at once. One whose firewall keeps others out says nothing at all.
        const isSilent = Date.now() - asked >= JOIN_PROBE_MS
        throw new Error(
          isSilent
            ? `${typed} says nothing at all, as a computer does whose firewall keeps others out. There, allow “Node.js JavaScript Runtime” or “node” through the firewall, and set the network to private.`
            : `Nothing is hosting Orvane at ${typed}. Check the address, and that Orvane is open on that computer with hosting switched on.`,
        )
      }
      // A joined computer closes its own books, so that it never keeps the host out of their folder.
      await operations['host:disable']()
      api.closeCompany()
      move({ joined: { address: typed } })
      joinedHost = {}
      return { address: typed }
    },

    'host:leave'() {
      move({ joined: null })
      return true
    },

    'host:takeOver'() {
      if (!api.companyDir || place().joined) throw new Error('Those books are not open on this computer.')
      takeOver(api.companyDir, computer)
      return api.openCompanyFolder(api.companyDir)
    },
  }

  return {
    machine,
    operations,

    async callEngine(name, payload, token, mark) {
      const { joined } = place()
      if (!joined || isOfThisComputer(name)) {
        const reply = await api.handle(name, payload, token)
        // Hosting ends when another company is opened, since other people may use that one; and when another computer
        // has taken these books over, since here they can only be looked at.
        const isLeft = api.companyDir && (api.companyDir !== server?.company || api.isLook)
        if (server && isLeft) operations['host:disable']().catch(() => {})
        return reply
      }
      if (needsThisComputer(name)) {
        return {
          ok: false,
          error: `These books are on ${joined.address}, and that can only be done there. To open books of your own, first choose “Work on my own” under “Other computers in the office” or “Join a computer that is hosting”.`,
        }
      }
      return callingHost(joined.address)(name, payload, token, mark)
    },

    async close() {
      received.remove()
      await stopHosting()
    },
  }
}
