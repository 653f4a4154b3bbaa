/** Shows what is unfinished in a period, and closes it. */
import type { Answer } from '../../api'
import {
  $,
  api,
  checkField,
  deed,
  done,
  type Field,
  html,
  type Markup,
  note,
  panel,
  textField,
  toast,
  today,
} from '../frame'
import { toDealWith } from './findings'

type Checklist = Answer<'close:checklist'>

export async function checkPeriod(through: string | null): Promise<Markup> {
  if (!through) return note(html`Type a date above and press <b>Check this period</b>.`)
  const checklist = await api('close:checklist', { through })
  const { lockDate, alreadyClosed, findings, blockers, warnings, clean } = checklist
  if (alreadyClosed) {
    return note(html`<b>Already closed.</b> The books are closed through ${lockDate}, which covers ${through}. Pick a later
      date, or re-open the period below.`)
  }
  const isToCome = through > today()
  const outcome = clean ? 'nothing outstanding' : `${blockers.length} to deal with, ${warnings.length} to be aware of`
  const drawn = await Promise.all(findings.map((each) => toDealWith(each, through)))
  const remark = textField('Note for the log, optional', '', {
    placeholder: 'October close, reviewed with the bank statement',
  })
  return panel(
    `${through} · ${outcome}`,
    html`<div class="panel-body">
        ${isToCome && stillToCome(through)}
        <div class="findings">${clean ? !isToCome && allDone : drawn}</div>
        ${remark}
      </div>
      ${closingFoot(checklist, remark)}`,
  )
}

const stillToCome = (through: string): Markup =>
  note(
    html`<b>${through} is still to come.</b> Once the books are closed through it, nothing dated today can be
      posted.`,
    'warn',
  )

const allDone = note(
  html`<b>This period is finished.</b> The books balance, every reconciliation that belongs in it is done, no invoice is
    sitting in draft, and nothing is waiting on a receipt.`,
  'ok',
)

/** The button that closes the period. If there are blockers, a box has to be ticked first. */
function closingFoot({ through, blockers }: Checklist, remark: Field<string>): Markup {
  const force = checkField('Close anyway, and record what I am accepting')

  async function close(): Promise<void> {
    if (blockers.length && !force.value) {
      const what = blockers.map(({ label }) => label.toLowerCase()).join(', and ')
      toast(`Not closing ${through}: ${what}. Fix those, or tick "Close anyway" beside this button.`, true)
      return pointAt($('.finding.high'))
    }
    const { overridden, findings } = await api('close:do', { through, note: remark.value, force: force.value })
    await done(`Closed through ${through}${overridden ? `, with ${findings.length} item(s) noted` : ''}.`)
  }

  return html`<div class="panel-foot">
      ${blockers.length ? force : html`<span class="dim">Closing is reversible, but every re-opening is recorded.</span>`}
      ${deed('close:do', `Close through ${through}`, close, 'primary')}
    </div>`
}

function pointAt(finding: HTMLElement | null): void {
  finding?.scrollIntoView({ behavior: 'smooth', block: 'center' })
  finding?.animate(
    [{}, { background: 'var(--danger-soft)', offset: 0.2 }, { background: 'var(--danger-soft)', offset: 0.8 }, {}],
    1400,
  )
}
