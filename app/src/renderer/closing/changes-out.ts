/** The dialog in an accountant's copy that lists the entries posted there, and saves them for the owner. */
import type { Answer } from '../../api'
import { sumOf } from '../../core/ledger/money'
import { api, card, counted, deed, empty, existing, html, type Markup, modal, money, note, table } from '../frame'

type ChangedEntry = Exclude<Answer<'accountant:changes'>, { cancelled: true }>['payload']['entries'][number]

export const sendBackForm = (): Promise<void> =>
  modal(async () => {
    const [copy, changes] = await Promise.all([api('accountant:state'), api('accountant:changes', {})])
    const { dividingDate, entriesPosted, createdAt, note: about } = existing(copy.side === 'accountant' && copy, 'copy')
    const entries = 'payload' in changes ? changes.payload.entries : []
    return {
      title: "This is the accountant's copy",
      body: html`${note(html`<b>Dividing date ${dividingDate}.</b> Everything on or before it is yours to adjust. Nothing after
        it can be posted here, because that period belongs to the file the owner kept, and they are working in it right
        now.`)}
      <div class="cards">
        ${card('Posted here', String(entriesPosted), 'entries since the copy was cut')}
        ${card('Cut on', createdAt.slice(0, 10), about)}
      </div>
      ${entries.length ? listOfEntries('Posted here', entries) : empty('Nothing posted yet.', 'Post your adjustments in the Journal and come back here to send them.')}`,
      buttons:
        entries.length > 0 &&
        deed('accountant:changes', 'Write the change file', () => writeChanges(dividingDate), 'primary'),
    }
  })
sendBackForm.comesTo = 'accountant:changes' as const

export const listOfEntries = (label: string, entries: Pick<ChangedEntry, 'date' | 'memo' | 'lines'>[]): Markup =>
  table({
    label,
    rows: entries,
    columns: [
      { head: 'Date', class: 'mono', cell: ({ date }) => date },
      { head: 'Memo', cell: ({ memo }) => memo },
      { head: 'Amount', class: 'n', cell: ({ lines }) => money(sumOf(lines, ({ debit }) => debit)) },
    ],
  })

async function writeChanges(dividingDate: string): Promise<void> {
  const changes = await api('accountant:changes', { save: true, dividingDate, isNamed: true })
  if ('cancelled' in changes) return
  const { entries, changeId, path } = changes
  await modal(() => ({
    title: 'Send this back',
    body: html`<p>${countedEntries(entries)}, change id <span class="code">${changeId}</span>.</p>
      <p>Written to <span class="code">${path}</span>. Email that file to the owner, who brings it in under
        <b>Close the books</b>, <b>Accountant's copy</b>.</p>
      <p>If you have sent one before, send this one in its place: it holds everything that you have posted here. If the
        owner has brought one in already, ask them for a new copy, because nothing more can come in from this one.</p>
      ${note(
        'It can only be imported into the file it was cut from, and only once. It is not encrypted and holds nothing the accountant was not already sent.',
      )}`,
  }))
}

export const countedEntries = (count: number): string => counted(count, 'entry', 'entries')
