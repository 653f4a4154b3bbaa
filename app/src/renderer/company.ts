/** Which company the window shows. */
import type { Answer } from '../api'
import { run } from './bridge'
import { need } from './dom'
import { drawRefusal, show } from './page'
import { actions } from './screens'
import { refreshAccounts, state } from './state'

/** Shows a company. Null, from a folder dialog that was cancelled, changes nothing. */
export async function setCompany(info: Answer<'company:current'>): Promise<void> {
  if (!info) return
  state.company = info
  Object.assign(need('#coName'), { textContent: info.name, title: info.name })
  need('#noCompany').hidden = true
  need('#shell').hidden = false
  actions.showFolderState?.()
  // The figures of the company before it must not stand under this one's name, nor behind its sign-in.
  for (const place of ['#screen', '#topActions']) need(place).replaceChildren()
  try {
    await refreshAccounts()
    show('dashboard')
  } catch (failure) {
    drawRefusal(failure)
    throw failure
  } finally {
    // Also when the accounts were refused: that is how a company with people in it comes to ask who is there.
    actions.askWhoIsThere?.()
  }
}

export const newCompany = async () => setCompany(await run('company:new'))
export const openCompany = async () => setCompany(await run('company:open'))
