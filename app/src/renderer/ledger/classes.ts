/** The list of classes: a second dimension on the profit and loss, such as two shops or three funds. */
import type { ClassListRow } from '../../core/ledger/classes'
import {
  drawList,
  empty,
  field,
  html,
  type Markup,
  modal,
  need,
  note,
  onClick,
  pill,
  run,
  select,
  textInput,
  toast,
  value,
} from '../frame'
import { classifySweep } from './classify'
import { tagged } from './tagged'

export async function classesForm(): Promise<void> {
  const classes = await run('classes:list', { includeArchived: true })
  const parents = classes.filter((each) => !each.archived_at).map(({ id, code }) => ({ value: id, words: code }))
  modal(
    'Classes',
    html`<div id="classes" class="sheet-list"></div>
      <section class="panel">
        <h3>Add one</h3>
        <div class="panel-body">
          <div class="row3">
            ${field('Code', textInput('clCode', '', { placeholder: 'DALLAS' }))}
            ${field('Name', textInput('clName', '', { placeholder: 'Dallas shop' }))}
            ${field('Under', select('clParent', [{ value: '', words: 'Nothing' }, ...parents]))}
          </div>
          <button class="btn primary" id="clAdd">Add</button>
        </div>
      </section>`,
    html`<button class="btn" data-close>Close</button><button class="btn" id="clSweep">Tag history in bulk</button>`,
  )
  drawList(need('#classes'), {
    label: 'Classes',
    rows: classes,
    columns: [
      {
        head: 'Code',
        class: 'code',
        width: '26%',
        cell: (each) => dimmed(each, INDENT.repeat(each.depth) + each.code),
      },
      {
        head: 'Name',
        cell: (each) => tagged(dimmed(each, each.name), each.archived_at !== null && pill('archived')),
      },
      { head: 'Lines tagged', class: 'n', cell: (each) => dimmed(each, String(each.line_count)) },
      { head: '', class: 'acts', width: '160px', cell: rowActions },
    ],
    acts: {
      rename: renameForm,
      archive: async ({ id }) => {
        await run('classes:archive', { id })
        await classesForm()
      },
      restore: async ({ id }) => {
        await run('classes:unarchive', { id })
        await classesForm()
      },
    },
    empty: empty(
      'No classes yet.',
      'A class is a second dimension on the profit and loss: two shops, three funds, four trucks, a catering arm bolted onto a restaurant. It changes nothing about how anything posts: tag a bill to a class and the entry is identical.',
    ),
  })
  onClick('#clSweep', () => classifySweep(classesForm))
  onClick('#clAdd', async () => {
    await run('classes:create', {
      code: value('#clCode'),
      name: value('#clName'),
      parentId: Number(value('#clParent')) || null,
    })
    toast('Class added.')
    await classesForm()
  })
}

const INDENT = '\u00a0'.repeat(4)

const dimmed = ({ archived_at }: ClassListRow, words: string): Markup | string =>
  archived_at ? html`<span class="dim">${words}</span>` : words

const rowActions = ({ archived_at }: ClassListRow): Markup =>
  html`<button class="linky" data-do="rename">rename</button>
    ${
      archived_at
        ? html`<button class="linky" data-do="restore">un-archive</button>`
        : html`<button class="linky" data-do="archive">archive</button>`
    }`

function renameForm({ id, code, name }: ClassListRow): void {
  modal(
    `Rename ${code}`,
    html`<div class="row2">${field('Code', textInput('clCode', code))} ${field('Name', textInput('clName', name))}</div>
      ${note(
        'Every figure already reported under this class stays attached to it. A class is never deleted for the same reason an account with history is not.',
      )}`,
    html`<button class="btn" id="clBack">Back</button><button class="btn primary" id="clSave">Save</button>`,
  )
  onClick('#clBack', classesForm)
  onClick('#clSave', async () => {
    await run('classes:rename', { classId: id, code: value('#clCode'), name: value('#clName') })
    toast('Renamed.')
    await classesForm()
  })
}
