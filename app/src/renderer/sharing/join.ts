/** Working in the books of another computer: its address, the search for it, and the step across. */
import type { Answer } from '../../api'
import {
  $,
  actions,
  api,
  closeModal,
  draw,
  field,
  html,
  type Markup,
  modal,
  need,
  onClick,
  run,
  setCompany,
  state,
  toast,
  value,
} from '../frame'

type Status = Answer<'host:status'>
type Sweep = Answer<'host:find'>

actions.joinHostForm = async () => {
  const status = await run('host:status')
  if (status.joined) return actions.sharingForm?.()
  modal(
    'Join a computer that is hosting',
    html`<p>If another computer in your office has the books open and is hosting them, you can work in them from here. Nothing is stored on this computer.</p>
      ${joinFields(status)}`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="hsJoin">Join</button>`,
  )
  wireJoin(status)
}

export const joinFields = ({ defaultPort }: Status): Markup =>
  html`${field(
    'Address of the host',
    html`<input id="hsAddr" placeholder="192.168.1.20:${defaultPort}" autocomplete="off" spellcheck="false">`,
  )}
    <div class="find-host">
      <button class="btn sm" id="hsFind">Look for it</button>
      <span id="hsHint" class="small dim" role="status">Searches this office network for a computer that is hosting.</span>
    </div>
    <p class="small dim">The address is shown on the hosting computer, at the bottom of its sidebar. You sign in there with your own name and password.</p>`

/** Wires the fields above, and the sheet's button "Join". */
export function wireJoin({ defaultPort }: Status): void {
  onClick('#hsJoin', joinNow)
  $('#hsAddr')?.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter') return
    // The sheet's main button may be the one that starts hosting.
    event.preventDefault()
    need('#hsJoin').click()
  })
  onClick('#hsFind', async (button) => {
    const hint = need('#hsHint')
    hint.textContent = 'Looking. This takes a few seconds…'
    button.disabled = true
    try {
      showFound(hint, await api('host:find', { port: defaultPort }))
    } catch (failure) {
      hint.textContent = (failure as Error).message
    } finally {
      button.disabled = false
      // A disabled button lets go of the keyboard.
      if (document.activeElement === document.body) button.focus()
    }
  })
}

function showFound(hint: HTMLElement, { searched, found }: Sweep): void {
  // The sheet may be another one by now.
  if (!hint.isConnected) return
  if (!found.length) {
    hint.textContent = searched.length
      ? `Nothing is hosting on ${searched.join(' or ')}. Check hosting is switched on there, or type its address.`
      : 'This computer does not seem to be on an office network.'
    return
  }
  const typed = need<HTMLInputElement>('#hsAddr')
  if (found.length === 1) typed.value = found[0]?.address ?? ''
  draw(
    hint,
    html`${found.map(
      ({ address, name }) =>
        html`<button class="btn sm" data-host="${address}">${name || address}${name && html` <span class="dim">${address}</span>`}</button>`,
    )}`,
  )
  onClick('[data-host]', ({ dataset }) => {
    typed.value = dataset.host ?? ''
    $('#hsJoin')?.focus()
  })
}

/** From here on every question goes to the host, so the window shows the company that is open there. */
async function joinNow(): Promise<void> {
  await run('host:join', { address: value('#hsAddr') })
  closeModal()
  toast('Joined. Sign in with your name and password.')
  state.me = null
  actions.drawWhoAmI?.()
  const company = await api('company:current')
  if (company) await setCompany(company)
  else location.reload()
}
