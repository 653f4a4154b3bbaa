/** The Sharing dialog: whether this computer works alone, hosts or has joined another, and the way from each to the next. */
import type { Answer } from '../../api'
import { actions, closeModal, field, html, type Markup, modal, need, note, onClick, run, toast, value } from '../frame'
import { hostAddresses } from './addresses'
import { drawHostingFoot } from './hosting-note'
import { joinFields, wireJoin } from './join'

type Status = Answer<'host:status'>

actions.sharingForm = () => sharingForm()

/** Opens the dialog, under a word on what has just been done. */
async function sharingForm(done = ''): Promise<void> {
  const status = await run('host:status')
  const { joined, hosting, folderHeldBy, devices } = status
  const isOpenToAll = !joined && !(await run('users:needed')).shared
  modal(
    'Sharing these books',
    html`${done && note(done, 'ok')}
      ${stateNote(status)}
      ${
        folderHeldBy &&
        note(
          html`<b>${folderHeldBy.machine} also has this folder open.</b> Two computers writing to one ledger will corrupt it. Close it on one of them.`,
          'bad',
        )
      }
      ${
        isOpenToAll &&
        note(
          html`<b>Nobody has to sign in to these books.</b> While you host them, anybody on your office network can open them. To keep them to the people you choose, add yourself and them under <b>People</b>.`,
          'warn',
        )
      }
      ${devices.length > 0 && devicesPanel(devices)}
      ${!joined && hostingSection(status)}
      ${!hosting && joiningSection(status)}`,
    html`<button class="btn" data-close>Close</button>
      ${!joined && !hosting && html`<button class="btn" id="hsJoin">Join</button>`}
      ${joined && html`<button class="btn" id="hsLeave">Work on my own</button>`}
      ${!joined && !hosting && html`<button class="btn primary" id="hsStart">Start hosting</button>`}
      ${hosting && html`<button class="btn primary" id="hsStop">Stop hosting</button>`}`,
  )
  wireJoin(status)
  onClick('#hsCopy', copyAddress)
  onClick('#hsStart', startHosting)
  onClick('#hsStop', stopHosting)
  onClick('#hsLeave', leaveHost)
}

function stateNote(status: Status): Markup {
  if (status.joined) {
    return note(
      html`<b>Working on ${status.joined.address}.</b> These are that computer's books. Nothing is stored on this machine.`,
    )
  }
  if (status.hosting) return hostAddressNote(status)
  return note(html`<b>Working on your own.</b> These books are open on this computer and nobody else can reach them.`)
}

function hostAddressNote(status: Status): Markup {
  const { office, byName } = hostAddresses(status)
  const [address = byName, ...others] = office
  return note(
    html`<b>Hosting.</b> On each other computer, open Orvane, choose <b>Join a computer that is hosting</b>, and type this address, or press <b>Look for it</b> there:
      <div class="host-address"><code id="hsMine">${address}</code><button class="btn sm" id="hsCopy">Copy</button></div>
      <span class="small">${office.length > 0 && otherWays(others, byName)}The first time, Windows may ask whether to let Orvane Viziv through its firewall: say yes, for private networks.</span>`,
    'ok',
  )
}

const otherWays = (others: string[], byName: string): string =>
  `${others.length > 0 ? `If that one does not work, try ${others.join(' or ')}, or` : 'If it does not work, try'} ${byName}, this computer's name. `

const devicesPanel = (devices: Status['devices']): Markup =>
  html`<section class="panel">
    <h3>Connected now: ${devices.length}</h3>
    <div class="panel-body">${devices.map(
      ({ device, display, username }) => html`<p><b>${display || username}</b> ${device || 'a machine'}</p>`,
    )}</div>
  </section>`

const hostingSection = ({ hosting, defaultPort }: Status): Markup =>
  html`<h3>${hosting ? 'Stop hosting' : 'Host these books'}</h3>
    <p>One computer holds the books and the others connect to it. It has to stay switched on and signed in while anybody is working.</p>
    ${!hosting && field('Port', html`<input id="hsPort" type="number" min="1" max="65535" value="${defaultPort}" style="width: 112px">`)}
    <p class="small dim">This serves your office network only. It is not encrypted and not reachable from the internet, the same as QuickBooks Desktop on a LAN. Do not forward a port to it.</p>`

const joiningSection = (status: Status): Markup =>
  status.joined
    ? html`<h3>Work on your own again</h3>
        <p>This machine will stop using ${status.joined.address} and go back to opening its own books.</p>`
    : html`<h3>Or join a computer that is hosting</h3>${joinFields(status)}`

async function startHosting(): Promise<void> {
  await run('host:enable', { port: Number(value('#hsPort')) || null })
  await drawHostingFoot()
  await sharingForm()
}

async function stopHosting(): Promise<void> {
  await run('host:disable')
  await drawHostingFoot()
  await sharingForm('Stopped. Nobody else can reach these books now.')
}

async function leaveHost(): Promise<void> {
  await run('host:leave')
  closeModal()
  toast('Back to your own books. Open one to carry on.')
  location.reload()
}

async function copyAddress(): Promise<void> {
  const address = need('#hsMine')
  try {
    await navigator.clipboard.writeText(address.textContent)
    toast('Copied.')
  } catch {
    getSelection()?.selectAllChildren(address)
    toast('It is selected. Press Ctrl+C to copy it.', true)
  }
}
