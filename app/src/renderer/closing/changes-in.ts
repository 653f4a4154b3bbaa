/** The owner's dialog while the accountant has a copy: it reviews the changes that come back, and imports them. */
import type { Answer, Payload } from '../../api'
import {
  accountName,
  api,
  type Close,
  confirmBox,
  deed,
  done,
  finding,
  follow,
  html,
  live,
  type Markup,
  money,
  moneyIfAny,
  note,
  show,
  table,
  toast,
} from '../frame'
import { countedEntries, listOfEntries } from './changes-out'

type CopyOut = Extract<Answer<'accountant:state'>, { outstanding: true }>
type Review = Answer<'accountant:review'>
/** The chosen file, and the entries to leave out. */
type Sent = Payload<'accountant:review'>

export function copyOutSheet({ dividingDate, createdAt, path, lock }: CopyOut, close: Close) {
  let sent: Sent = {}
  let review: Review | null = null

  async function look(changes: Sent): Promise<void> {
    review = await api('accountant:review', changes)
    sent = changes
    follow()
  }

  async function choose(): Promise<void> {
    const file = await api('accountant:pick')
    if (file) await look({ path: file.path })
  }

  const leaveOut = (copyIds: number[]) => look({ ...sent, leaveOut: [...(sent.leaveOut ?? []), ...copyIds] })

  async function bringIn(): Promise<void> {
    const twice = review ? sameInBoth(review.postedHere.filter(({ isLater }) => !isLater)) : []
    const question = `${countedEntries(twice.length)} of your accountant's would count twice: you have posted the same.`
    if (twice.length && !(await confirmBox(question, { yes: 'Bring it in all the same', danger: true }))) return
    const { imported } = await api('accountant:import', sent)
    close()
    show('close')
    toast(`${countedEntries(imported)} brought in.`)
  }

  return {
    title: "An accountant's copy is out",
    body: html`${note(
      html`<b>Dividing date ${dividingDate}, cut ${createdAt.slice(0, 10)}.</b> ${
        lock && lock >= dividingDate
          ? 'Your books are closed through that date while the copy is out, so nothing you post can collide with what they are doing.'
          : `Your books are open again ${lock ? `after ${lock}` : 'for every date'}, so you and your accountant can both post the same there. Leave that period to them, or tell them what you post.`
      } Carry on invoicing: anything dated after ${dividingDate} is yours.`,
      'warn',
    )}
      ${path && html`<p class="dim">The copy is at <span class="code">${path}</span>.</p>`}
      <p>They send back a change file. Nothing comes in before you have seen what it changes.</p>
      ${live(() => review && findingsOf(review, leaveOut))}`,
    buttons: html`${deed('accountant:cancel', 'Take it back', takeBack)}
      ${live(() => deed('accountant:pick', 'Choose the change file', choose, review?.importable ? '' : 'primary'))}
      ${live(() => review?.importable && deed('accountant:import', 'Bring it in', bringIn, 'primary'))}`,
  }
}

const findingsOf = (review: Review, leaveOut: (copyIds: number[]) => Promise<void>): Markup =>
  html`${
    review.importable
      ? effectOf(review)
      : note(
          html`<b>These cannot be brought in.</b>
      <ul>${review.problems.map((problem) => html`<li>${problem}</li>`)}</ul>
      ${
        review.takenBackTwice.length > 0 &&
        deed('accountant:import', 'Leave out what was taken back already', () => leaveOut(review.takenBackTwice), 'sm')
      }`,
          'bad',
        )
  }
  ${review.accounts.length > 0 && html`${accountsOfChanges(review)} ${listOfEntries('Entries that come in', review.entriesByDate)}`}
  ${review.staysBehind.map(({ message, detail }) => finding('high', message, detail))}
  ${review.postedHere.length > 0 && postedInBoth(review, leaveOut)}
  ${review.leftOut.length > 0 && staysBehind(review)}`

/** The accountant's entries that look like some of the owner's, by their ids in the copy. */
const sameInBoth = (postedHere: Review['postedHere']): number[] => [
  ...new Set(postedHere.flatMap(({ sameAs }) => sameAs)),
]

function postedInBoth(review: Review, leaveOut: (copyIds: number[]) => Promise<void>): Markup {
  const { postedHere, data } = review
  const twice = sameInBoth(postedHere.filter(({ isLater }) => !isLater))
  const later = postedHere.filter(({ isLater, sameAs }) => isLater && sameAs.length)
  const theirs = (copyId: number) => {
    const { memo = '', date } = data.entries.find((entry) => entry.copyId === copyId) ?? {}
    return `${memo ? `“${memo}”` : 'the one'} of ${date}`
  }
  return html`${note(
    html`<b>You have posted ${countedEntries(postedHere.length)} about that period yourself</b> since the copy was cut. If
      your accountant has posted the same, it counts twice until you reverse theirs in the Journal. ${
        twice.length > 0 &&
        html`What looks the same can stay behind instead.
        ${deed('accountant:import', "Leave your accountant's out", () => leaveOut(twice), 'sm')}`
      }
      ${
        later.length > 0 &&
        html`<b>Yours may have a later date than the same of theirs:</b> then bring theirs in, and reverse it in the Journal on the
          day after that period. It counts in the right one, and only once.`
      }`,
    'warn',
  )}
  ${table({
    label: 'What you have posted yourself',
    rows: postedHere,
    columns: [
      { head: 'Date', class: 'mono', cell: ({ date }) => date },
      { head: 'Memo', cell: ({ memo }) => memo },
      { head: 'Amount', class: 'n', cell: ({ amount }) => money(amount) },
      { head: 'Looks like theirs', cell: ({ sameAs }) => sameAs.map(theirs).join(', ') },
    ],
  })}`
}

const staysBehind = ({ leftOut }: Review): Markup =>
  html`${note(
    html`<b>${countedEntries(leftOut.length)} will stay behind.</b> Your books have them already, or have taken back what
      they correct. If one of them is right all the same, post it in the Journal yourself, and reverse what you have posted
      in its place.`,
    'warn',
  )}
  ${listOfEntries('Stays behind', leftOut)}`

const accountsOfChanges = ({ accounts }: Review): Markup =>
  table({
    label: 'What it changes',
    rows: accounts,
    columns: [
      { head: 'Account', cell: (account) => accountName(account) },
      { head: 'Debit', class: 'n', cell: ({ debit }) => moneyIfAny(debit) || '—' },
      { head: 'Credit', class: 'n', cell: ({ credit }) => moneyIfAny(credit) || '—' },
    ],
  })

function effectOf({ entries, dates, profitEffectCents }: Review): Markup {
  if (!entries) return note('There is nothing left to bring in. Doing it all the same only ends the copy.')
  const way = profitEffectCents < 0 ? 'reduce' : 'increase'
  return note(html`<b>${countedEntries(entries)}</b>, ${dates.from} to ${dates.to}. It would ${way} that period's profit by
    <b>${money(Math.abs(profitEffectCents))}</b>.`)
}

async function takeBack(): Promise<void> {
  const question = 'Take the copy back? What the accountant has posted in it since can then never be brought in.'
  if (!(await confirmBox(question, { yes: 'Take it back', danger: true }))) return
  await api('accountant:cancel', {})
  await done("Taken back. That copy's changes can no longer be imported.")
}
