/** Who is there: the sign-in sheet of shared books, and the person's name at the foot of the sidebar. */
import {
  $,
  actions,
  api,
  closeModal,
  draw,
  field,
  html,
  modal,
  need,
  note,
  onClick,
  redraw,
  refreshAccounts,
  roleWord,
  show,
  state,
  toast,
  value,
} from '../frame'

actions.askWhoIsThere = askWhoIsThere
actions.askToSignIn = askToSignIn
actions.drawWhoAmI = drawWhoAmI

/** Asked for every company that the window shows: nobody has to sign in, somebody has, or somebody must now. */
async function askWhoIsThere(): Promise<void> {
  const answer = await api('users:needed').catch(() => null)
  if (!answer) return
  const user = answer.shared ? await api('users:whoAmI').catch(() => null) : null
  setMe(user)
  // Whoever keeps books alone can begin to share them.
  if (!answer.shared) need('#peopleBtn').hidden = false
  else if (!user) askToSignIn()
}

function setMe(user: { username: string; display: string; role: string } | null): void {
  state.me = user && { name: user.display || user.username, role: user.role }
  drawWhoAmI()
}

function drawWhoAmI(): void {
  const { me } = state
  need('#peopleBtn').hidden = me?.role !== 'owner'
  $('.whoami')?.remove()
  if (!me) return
  const bar = document.createElement('div')
  bar.className = 'whoami'
  draw(
    bar,
    html`<b title="${me.name}">${me.name}</b><span>${roleWord(me.role)}</span><button class="linky" id="signOut">Sign out</button>`,
  )
  need('.side-foot').prepend(bar)
  onClick('#signOut', async () => {
    await api('users:signOut').catch(() => null)
    setMe(null)
    askToSignIn()
    // What the books showed must not stay behind the sheet.
    show(state.screen)
  })
}

/** Opens the sign-in sheet, once. A sheet that it interrupts comes back afterwards, with what was typed in it. */
function askToSignIn(): void {
  // The palette keeps the keyboard. Whatever is chosen in it asks again.
  if (!need('#palette').hidden) return
  const isOpen = !need('#modal').hidden
  if (isOpen && $('#siUser')) return
  const sheet = need('#sheet')
  const interrupted = isOpen ? [...sheet.childNodes] : []
  sheet.replaceChildren()
  signInForm(interrupted)
}

function signInForm(interrupted: ChildNode[], refusal = ''): void {
  modal(
    'Sign in',
    html`<div class="narrow">
      ${refusal && note(refusal, 'bad')}
      <p>These books are shared. Sign in to open them.</p>
      ${field('Username', html`<input id="siUser" autocomplete="username" autocapitalize="none" spellcheck="false">`)}
      ${field('Password', html`<input id="siPass" type="password" autocomplete="current-password">`)}
    </div>`,
    html`<button class="btn primary" id="siGo">Sign in</button>`,
  )
  onClick('#siGo', async () => {
    const username = value('#siUser')
    const password = need<HTMLInputElement>('#siPass').value
    if (!username || !password) return
    try {
      const { user } = await api('users:signIn', {
        username,
        password,
        device: navigator.platform || 'this computer',
      })
      setMe(user)
    } catch (failure) {
      signInForm(interrupted, (failure as Error).message)
      return
    }
    toast(`Signed in as ${state.me?.name}.`)
    if (interrupted.length) return putBack(interrupted)
    closeModal()
    await refreshAccounts()
    show('dashboard')
  })
}

async function putBack(interrupted: ChildNode[]): Promise<void> {
  const sheet = need('#sheet')
  sheet.replaceChildren(...interrupted)
  sheet.focus()
  await refreshAccounts()
  redraw()
}
