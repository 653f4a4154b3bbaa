/** Shows what would be imported from another program's file, before anything is changed. */
import { type Drawable, html, type Markup } from '../../../core/html'
import { card, note, panel } from '../pieces'
import type { Column } from './columns'
import { table } from './list'

interface Outcome<Row> {
  ready: number
  skipped: number
  refused: number
  /** Lines of the file that could not be read. */
  problems: { line: number; what: string }[]
  /** What the ready rows will become, as text. */
  become: string
  /** A question about the remaining rows. */
  asked?: Drawable
  rows: (Row & { status: string })[]
  /** The columns for the refused rows. */
  columns: Column<Row>[]
}

const REFUSED_MAX = 200
const PROBLEMS_MAX = 20

export const importPreview = <Row>(found: Outcome<Row>): Markup => html`<div class="cards">
    ${card('Ready', String(found.ready), found.become)}
    ${card('Already in', String(found.skipped), 'skipped, not doubled')}
    ${card('Not taken', String(found.refused), 'listed below, with why')}
  </div>
  ${found.asked}
  ${
    found.refused > 0 &&
    panel(
      'Not taken',
      table({
        label: 'Not taken',
        rows: found.rows.filter(({ status }) => status === 'problem').slice(0, REFUSED_MAX),
        columns: found.columns,
      }),
    )
  }
  ${
    found.problems.length > 0 &&
    note(
      html`${found.problems.slice(0, PROBLEMS_MAX).map(({ line, what }) => html`<div>Line ${line}: ${what}</div>`)}`,
      'warn',
    )
  }`
