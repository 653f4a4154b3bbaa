/** What a check has found out about a statement: what is new in it, what is here already, and what cannot be read. */
import type { Answer } from '../../api'
import { counted, empty, html, type Markup, money, note, table } from '../frame'

export type Preview = Answer<'import:preview'>

/** The same in a few words. */
export const newsOf = ({ counts }: Preview): string =>
  `${counts.toImport} new, ${counts.alreadyImported} already here${counts.unreadable ? `, ${counts.unreadable} unreadable` : ''}`

const EXISTING_SHOWN = 3
const PROBLEMS_SHOWN = 6

export function outcomeOf({
  counts,
  range,
  netCents,
  looksLikeExisting,
  errors,
  errorsTotal,
  sample,
}: Preview): Markup {
  return html`<h3>What would happen</h3>
    <div class="balance-strip ${counts.unreadable ? 'open' : 'ok'}" role="status">
      <span>New <b>${counts.toImport}</b></span>
      <span>Already here <b>${counts.alreadyImported}</b></span>
      <span>Unreadable <b>${counts.unreadable}</b></span>
      ${range && html`<span class="hint">${[range.from, range.to].sort().join(' to ')}, net ${money(netCents)}</span>`}
    </div>
    ${
      counts.looksLikeExisting > 0 &&
      note(
        html`<b>${counts.looksLikeExisting} of these look like transactions already in your books.</b> They will still come
          in, and the review queue is where you set them aside.
          ${looksLikeExisting
            .slice(0, EXISTING_SHOWN)
            .map(
              ({ date, description, amount, entryMemo }) =>
                html`<br>${date} ${description} ${money(amount)} · matches “${entryMemo}”`,
            )}`,
        'warn',
      )
    }
    ${
      errorsTotal > 0 &&
      note(html`<b>${counted(errorsTotal, 'row')} could not be read, and will be left out.</b>
        ${errors.slice(0, PROBLEMS_SHOWN).map(({ line, problem }) => html`<br>line ${line}: ${problem}`)}
        ${errorsTotal > PROBLEMS_SHOWN && html`<br>and ${errorsTotal - PROBLEMS_SHOWN} more`}`)
    }
    ${sample.length ? newRows(sample) : NOTHING_NEW}`
}

const newRows = (sample: Preview['sample']): Markup => html`${table({
  label: 'New rows',
  rows: sample,
  columns: [
    { head: 'Date', class: 'mono', cell: ({ date }) => date },
    { head: 'Description', cell: ({ description }) => description },
    { head: 'Amount', class: 'n', cell: ({ amount }) => money(amount) },
  ],
})}
  <p class="dim">The first ${sample.length}, read the way the mapping above says.</p>`

const NOTHING_NEW = empty(
  'Nothing new in this file.',
  'Every row in it is already here, which is what happens when the same statement is imported twice.',
)
