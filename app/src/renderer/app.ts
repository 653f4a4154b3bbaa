/** Boots the window: first everything is wired, then the first questions are asked. */
import './rooms'
import type { MenuCommand } from '../api/bridge'
import { api } from './bridge'
import { wireCombos } from './combo'
import { newCompany, openCompany, setCompany } from './company'
import { makeWay, whenClosed, wireDialog } from './dialog'
import { need, onClick } from './dom'
import { wireFields } from './fields'
import { wireHaste } from './haste'
import { drawIcons } from './icons'
import { wireCoMenu, wireThemes } from './menu'
import { showFailure } from './notice'
import { redraw, show } from './page'
import { wirePalette } from './palette'
import { actions } from './screens'
import { drawSidebar } from './sidebar'
import { state } from './state'

const inCompany = (action: () => unknown) => () => {
  if (state.company && makeWay()) action()
}

const MENU: Record<MenuCommand, () => unknown> = {
  newCompany,
  openCompany,
  backUp: inCompany(() => actions.runBackup?.()),
  closeBooks: inCompany(() => show('close')),
  journalEntry: inCompany(() => actions.entryForm?.()),
  invoice: inCompany(() => actions.invoiceForm?.()),
  bill: inCompany(() => actions.billForm?.()),
  reconcile: inCompany(() => show('reconcile')),
}

window.addEventListener('unhandledrejection', (event) => {
  event.preventDefault()
  showFailure(event.reason)
})
drawIcons()
wireHaste()
wireDialog()
wireFields()
wireCombos()
wireCoMenu()
wirePalette()
drawSidebar(show)
wireOpening()
// A link's card shows its new state as soon as the dialog that set it up has closed.
whenClosed(() => state.screen === 'connections' && redraw())
for (const [command, action] of Object.entries(MENU)) vx.onMenu(command as MenuCommand, action)

wireThemes()
api('app:version').then(
  (version) => {
    need('#appVer').textContent = `v${version}`
  },
  () => {},
)
actions.drawHostingFoot?.()
actions.askWhoIsThere?.()
setTimeout(() => actions.checkForUpdate?.(), 4000)
api('company:current').then(setCompany)

function wireOpening(): void {
  onClick('[data-act="new-company"]', newCompany)
  onClick('[data-act="open-company"]', openCompany)
  const join = need('[data-act="join-host"]')
  join.hidden = !actions.joinHostForm
  join.addEventListener('click', () => actions.joinHostForm?.())
}
