/** Says for as long as it holds that the books can only be looked at, and offers to take over from a machine gone quiet. */
import { $, actions, api, confirmBox, draw, html, need, onClick, redraw, run, setCompany, state, toast } from '../frame'

const ASK_AGAIN_MS = 30_000

actions.showFolderState = async () => {
  drawFolderNote()
  if (state.company?.folderStale) await offerToTakeOver()
}

let askingAgain: ReturnType<typeof setTimeout> | undefined

function drawFolderNote(): void {
  clearTimeout(askingAgain)
  $('#folderNote')?.remove()
  const { folderMessage, folderStale } = state.company ?? {}
  if (!folderMessage) return
  const bar = document.createElement('div')
  bar.id = 'folderNote'
  bar.role = 'status'
  draw(
    bar,
    html`<span>${folderMessage}</span>${folderStale && html`<button class="btn sm" id="takeOver">Take over</button>`}`,
  )
  need('.top').after(bar)
  onClick('#takeOver', offerToTakeOver)
  askingAgain = setTimeout(askAgain, ASK_AGAIN_MS)
}

async function offerToTakeOver(): Promise<void> {
  const question = state.company?.folderMessage ?? ''
  if (await confirmBox(question, { yes: 'Take over', danger: true })) await setCompany(await run('host:takeOver'))
}

/** The other machine may have closed the books by now, or gone quiet. */
async function askAgain(): Promise<void> {
  const company = await api('company:current').catch(() => null)
  if (company) state.company = company
  drawFolderNote()
  if (!company || company.folderMessage) return
  toast('These books are free now. You can post in them.')
  redraw()
}
