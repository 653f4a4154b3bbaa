/**
 * The dialog that imports transactions from another program's file. The person first assigns the file's accounts to
 * those in the books.
 */
import type { Answer } from '../../api'
import {
  accountField,
  api,
  button,
  confirmBox,
  counted,
  type Drawable,
  deed,
  done,
  type Field,
  follow,
  form,
  here,
  html,
  importPreview,
  type Markup,
  modal,
  note,
  optional,
  panel,
  part,
  state,
  table,
  withCommas,
} from '../frame'

type Plan = Answer<'iif:preview'>
type Result = Answer<'iif:apply'>

export async function iifImportForm(): Promise<void> {
  const file = await api('iif:pick')
  if (!file) return
  const asked = { path: file.path, accountMap: {} as Record<string, string> }
  let plan = await api('iif:preview', asked)

  /** Assigns an account to a name in the file, or removes it, and plans the import again. */
  async function mean(name: string, code: string | null): Promise<void> {
    if (code) asked.accountMap[name] = code
    else delete asked.accountMap[name]
    plan = await api('iif:preview', asked)
    follow()
    await planned.refresh()
    // The field disappears once its account is assigned, so the next one gets the focus.
    if (document.activeElement === document.body) fields.get(plan.unknownAccounts[0]?.name ?? '')?.focus()
  }
  /** The fields for the accounts that were asked about. More may be once transactions are taken back. */
  const fields = new Map<string, Field<string | null>>()
  function fieldFor({ name, rows }: Plan['unknownAccounts'][number]): Field<string | null> {
    const caption = `${name} (${counted(rows, 'row')})`
    const field =
      fields.get(name) ??
      optional(accountField(caption, null, state.accounts, { placeholder: 'Pick an account' })).whenChanged(
        ({ valueIfAny }) => mean(name, valueIfAny),
      )
    fields.set(name, field)
    return field
  }
  const unpick = (name: string) => {
    const field = fields.get(name)
    if (field) field.value = null
  }
  async function takeBack(): Promise<void> {
    const question = `Take back the ${counted(plan.imported, 'transaction')} that came in with ${file?.name}? They are voided or reversed, and the file can come in again.`
    if (!(await confirmBox(question, { yes: 'Take them back', danger: true }))) return
    const { takenBack, failed } = await api('iif:takeBack', { path: asked.path })
    const words = `Took back ${counted(takenBack, 'transaction')}.`
    await done(failed[0] ? { warning: `${words} ${failed.length} could not go: ${failed[0].why}` } : words)
    plan = await api('iif:preview', asked)
    follow()
    await planned.refresh()
  }
  const draw = () =>
    importPreview({
      ...plan,
      become: kindsOf(plan),
      asked: html`${importedNote(plan, takeBack)} ${earlyNote(plan)} ${unknownPanel(plan, fieldFor)} ${pickedPanel(asked.accountMap, unpick)}`,
      columns: [
        { head: 'Line', class: 'mono', cell: ({ line }) => line },
        { head: 'What', cell: ({ type }) => type.toLowerCase() },
        { head: 'Date', class: 'mono', cell: ({ date }) => date },
        { head: 'Name', cell: ({ name }) => name },
        { head: 'Why', cell: ({ why }) => why && withCommas(why) },
      ],
    })
  const planned = part(async () => draw(), draw())

  const result = await form({
    title: `Bring in ${file.name}`,
    body: html`${planned}
      ${note('Invoices are issued and bills entered, so they show up on Invoices and Bills like any other. Customers and vendors the file names are added if they are new. Nothing that is already in comes in twice.')}`,
    yes: () => `Bring in ${plan.ready}`,
    isReady: () => plan.ready > 0,
    submit: () => api('iif:apply', asked),
    done: wordOn,
  })
  if (result && result.failed.length > 1) await showFailed(result)
}
iifImportForm.comesTo = 'iif:apply' as const

/** The names of what a transaction becomes: one, and several. */
const WORDS = {
  entry: ['journal entry', 'journal entries'],
  invoice: ['invoice', 'invoices'],
  bill: ['bill', 'bills'],
  payment: ['customer payment', 'customer payments'],
  billpay: ['bill payment', 'bill payments'],
}

/** For example "1 journal entry, 2 invoices", in the order of the file. */
function kindsOf({ rows }: Plan): string {
  const counts = new Map<keyof typeof WORDS, number>()
  for (const { becomes } of rows) if (becomes) counts.set(becomes, (counts.get(becomes) ?? 0) + 1)
  return [...counts].map(([kind, count]) => `${count} ${WORDS[kind][count === 1 ? 0 : 1]}`).join(', ') || 'nothing'
}

const importedNote = ({ imported }: Plan, takeBack: () => Promise<void>): Markup | false =>
  imported > 0 &&
  note(
    html`<b>${counted(imported, 'transaction', 'transactions')} of this file came in before.</b> If that was a mistake:
      ${deed('iif:takeBack', 'Take them back', takeBack, 'sm')}`,
  )

const earlyNote = ({ early: { count, until } }: Plan): Markup | false =>
  count > 0 &&
  note(
    html`<b>${counted(count, 'transaction is', 'transactions are')} from before you came over on ${until}.</b> What your old
      program had of them is in the opening balances already, and would count twice.`,
    'bad',
  )

const unknownPanel = (
  { unknownAccounts }: Plan,
  fieldFor: (unknown: Plan['unknownAccounts'][number]) => Drawable,
): Markup | false =>
  unknownAccounts.length > 0 &&
  panel(
    'Accounts this file uses that these books do not have',
    html`<p class="panel-lead">Pick the account each one means. The rows that use them come in once every one is answered.</p>
      ${table({
        label: 'Accounts this file uses that these books do not have',
        rows: unknownAccounts,
        columns: [
          {
            head: 'In the file',
            cell: ({ name, rows }) => html`${name} <span class="dim">(${counted(rows, 'row')})</span>`,
          },
          { head: 'In these books', cell: fieldFor },
        ],
      })}`,
  )

/** The assigned accounts stay visible until the import, so that mistakes can be corrected. */
function pickedPanel(accountMap: Record<string, string>, takeBack: (name: string) => void): Markup | false {
  const picked = Object.entries(accountMap)
  const accountOf = (code: string) => state.accounts.find((account) => account.code === code)
  return (
    picked.length > 0 &&
    panel(
      'Accounts you have picked',
      table({
        label: 'Accounts you have picked',
        rows: picked,
        columns: [
          { head: 'In the file', cell: ([name]) => name },
          { head: 'In these books', cell: ([, code]) => `${code} ${accountOf(code)?.name}` },
          {
            head: '',
            class: 'acts',
            cell: ([name]) =>
              button(
                'Pick another',
                here(() => takeBack(name)),
                'sm',
              ),
          },
        ],
      }),
    )
  )
}

function wordOn({ imported, created, failed }: Result): string | { warning: string } {
  const newNames = created.customers.length + created.vendors.length
  const words = `Brought in ${counted(imported, 'transaction')}${newNames > 0 ? `, and added ${counted(newNames, 'new name')}` : ''}.`
  const [first, ...others] = failed
  if (!first) return words
  return { warning: `${words} ${failed.length} could not go in${others.length > 0 ? '.' : `: ${first.why}`}` }
}

/** Lists the transactions that were refused, each with its reason. */
const showFailed = ({ failed }: Result): Promise<void> =>
  modal(() => ({
    title: 'What could not go in',
    body: html`<p>Nothing of these was posted. Once the reason is gone, bring in the same file again: it brings only what is
        missing.</p>
      ${table({
        label: 'What could not go in',
        rows: failed,
        columns: [
          { head: 'Line', class: 'mono', cell: ({ line }) => line },
          { head: 'What', cell: ({ type }) => type.toLowerCase() },
          { head: 'Why', cell: ({ why }) => withCommas(why) },
        ],
      })}`,
  }))
