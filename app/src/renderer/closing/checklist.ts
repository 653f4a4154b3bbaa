/** Shows what is unfinished in a period, and closes it. */
import type { Answer } from '../../api'
import {
  $,
  actions,
  api,
  checkField,
  deed,
  done,
  type Field,
  finding,
  html,
  leadsTo,
  type Markup,
  note,
  type Offer,
  opens,
  panel,
  textField,
  toast,
  today,
  withCommas,
} from '../frame'
import { showEntry } from '../ledger/entry-view'
import { bookedTwice } from './booked-twice'
import { countedTwice } from './counted-twice'
import { lockedOut } from './locked-out'
import { missingBeginnings } from './missing-beginnings'
import { reconcileAccount } from './reconcile'
import { unchecked } from './unchecked'
import { SHOWN_MAX, unfinishedList } from './unfinished'
import { unsettled } from './unsettled'

type Checklist = Answer<'close:checklist'>
type Finding = Checklist['findings'][number]

export async function checkPeriod(through: string | null): Promise<Markup> {
  if (!through) return note(html`Type a date above and press <b>Check this period</b>.`)
  const checklist = await api('close:checklist', { through })
  const { lockDate, alreadyClosed, findings, blockers, warnings, clean } = checklist
  if (alreadyClosed) {
    return note(html`<b>Already closed.</b> The books are closed through ${lockDate}, which covers ${through}. Pick a later
      date, or re-open the period below.`)
  }
  const isToCome = through > today()
  const [beginnings, ...others] = await Promise.all([
    missingBeginnings(through),
    unchecked(checklist),
    bookedTwice(through),
    countedTwice(through),
    lockedOut(checklist),
    unsettled(through),
  ])
  const late = others.flat()
  const noted = beginnings.length + warnings.length + late.length
  const outcome =
    blockers.length || noted ? `${blockers.length} to deal with, ${noted} to be aware of` : 'nothing outstanding'
  const remark = textField('Note for the log, optional', '', {
    placeholder: 'October close, reviewed with the bank statement',
  })
  return panel(
    `${through} · ${outcome}`,
    html`<div class="panel-body">
        ${isToCome && stillToCome(through)}
        <div class="findings">${beginnings} ${clean ? !noted && !isToCome && allDone : findings.map(drawFinding)} ${late}</div>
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

const drawFinding = ({ key, severity, label, detail, items, count }: Finding): Markup =>
  finding(
    severity === 'blocker' ? 'high' : 'medium',
    label,
    html`${withCommas(detail)}
      ${
        items.length > 0 &&
        unfinishedList(
          items.slice(0, SHOWN_MAX).map((item) => ({
            what: html`<span class="mono">${item.date}</span> ${withCommas(item.what)}`,
            label: `open ${item.screen}`,
            open: recordOf(key, item),
          })),
          items.length > SHOWN_MAX ? count - SHOWN_MAX : 0,
        )
      }`,
  )

/** Makes the action that opens the record of an unfinished item. */
function recordOf(key: Finding['key'], { id, screen }: Finding['items'][number]): Offer {
  if (key === 'unreconciled_accounts') return opens(reconcileAccount, id)
  if (screen === 'reconcile') return leadsTo(screen, id)
  return opens({ invoices: actions.showInvoice, bills: actions.showBill, journal: showEntry }[screen], id)
}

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
