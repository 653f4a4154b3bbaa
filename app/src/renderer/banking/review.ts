/** The rows that came from the bank and wait for a person to say what each one was. */
import type { Answer } from '../../api'
import {
  api,
  ask,
  byCode,
  type Choice,
  comboField,
  confirmBox,
  deed,
  done,
  type Field,
  html,
  type Markup,
  money,
  optional,
  panel,
  pill,
  state,
  table,
} from '../frame'

type Row = Answer<'import:rows'>[number]
type AccountChoice = Field<string | null>

const ROWS_SHOWN = 200

/** The accounts that were chosen for rows not yet posted: the list is drawn anew whenever another row is. */
const chosen = new Map<number, string | null>()

export async function reviewPanel(waiting: number): Promise<Markup> {
  const rows = await api('import:rows', { limit: ROWS_SHOWN })
  const accounts = byCode(state.accounts.filter(({ cash_like }) => !cash_like))
  const choices = new Map(rows.map((row) => [row, choiceFor(row, accounts)]))
  const choiceOf = (row: Row) => choices.get(row) as AccountChoice
  const isMixed = rows.some(({ account_id: id }) => id !== rows[0]?.account_id)
  return panel(
    'Waiting for review',
    html`<p class="panel-lead">None of these are in your books yet. Choose what each one was and press Post. Where the same
        description has been coded before, the account is filled in already and says what that is based on.</p>
      ${table({
        label: 'Waiting for review',
        rows,
        columns: [
          { head: 'Date', class: 'mono', cell: (row) => row.txn_date },
          { head: 'What the bank said', cell: (row) => whatTheBankSaid(row, isMixed) },
          { head: 'Amount', class: 'n', cell: (row) => money(row.amount_cents) },
          { head: 'Account', cell: choiceOf },
          {
            head: '',
            class: 'acts',
            cell: (row) =>
              html`${deed('import:ignore', 'Set aside', () => setAside(row), 'sm')}
                ${deed('import:post', 'Post', () => post(row, choiceOf(row)), 'sm primary')}`,
          },
        ],
      })}
      ${waiting > rows.length && html`<p class="panel-lead">Showing the first ${rows.length} of ${waiting}.</p>`}`,
  )
}

/** Where rows of several accounts wait, each says which it belongs to. */
function whatTheBankSaid(
  { description, suggestion_reason: reason, account_name: account, booked_as: booked }: Row,
  isMixed: boolean,
): Markup {
  const about = [isMixed && account, reason, booked !== null && `matches “${booked}”`].filter(Boolean).join(' · ')
  return html`${description || '(no description)'} ${booked !== null && pill('in the books?', 'warn')}
    ${about && html`<br><span class="small dim">${about}</span>`}`
}

function choiceFor(row: Row, accounts: Choice<string>[]): AccountChoice {
  const known = chosen.get(row.id) ?? row.suggested_code
  return optional(comboField('Account', accounts, known, { placeholder: 'Choose…' })).whenChanged(({ valueIfAny }) =>
    chosen.set(row.id, valueIfAny),
  )
}

/** What is owed for documents: their payments are recorded on them, or they would go on owing. */
const OWED = { receivables: 'invoice', payables: 'bill' } as const

async function mayPostTo(code: string): Promise<boolean> {
  const account = state.accounts.find((each) => each.code === code)
  const owed = account?.does.find((duty) => duty === 'receivables' || duty === 'payables')
  if (!owed) return true
  const document = OWED[owed]
  const question = `Posted here, this money pays no ${document}: they all stay owing. To pay one, record the payment on the ${document}, then set this row aside.`
  return confirmBox(question, { yes: 'Post it all the same', danger: true })
}

async function post(row: Row, choice: AccountChoice): Promise<void> {
  const categoryCode = choice.value ?? row.suggested_code
  if (!categoryCode) throw new Error('Choose what this was before posting it.')
  if (!(await mayPostTo(categoryCode))) return
  await api('import:post', { rowId: row.id, categoryCode })
  await done('Posted.')
  // Whoever posts by the keyboard is at the next row's account now, and can type over what is suggested there.
  if (document.activeElement instanceof HTMLInputElement) document.activeElement.select()
}

async function setAside({ id: rowId }: Row): Promise<void> {
  const reason = await ask('Why is this one being set aside? A transfer, a duplicate, already typed by hand?')
  if (reason === null) return
  await api('import:ignore', { rowId, reason })
  await done('Set aside, with the reason recorded.')
}
