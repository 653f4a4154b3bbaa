/** The dialogs in which the date and the balances of a statement are typed, and corrected. */
import type { Answer } from '../../api'
import {
  accountsOf,
  amountField,
  api,
  apiIfMay,
  byId,
  dateField,
  editing,
  form,
  html,
  note,
  read,
  selectField,
  state,
  today,
  usualBank,
} from '../frame'

type Listed = Answer<'recon:list'>[number]

/**
 * Converts a balance between the books and a statement. For money owed, a statement shows a positive number and the
 * books a negative one.
 */
const onStatement = (accountId: number | null, cents: number): number =>
  accountsOf('liability').some(({ id }) => id === accountId) ? 0 - cents : cents

/** What was typed of a statement, with its balances as the books have them. */
const inBooks = <Typed extends Record<'openingCents' | 'closingCents', number>>(
  accountId: number | null,
  typed: Typed,
) => ({
  ...typed,
  openingCents: onStatement(accountId, typed.openingCents),
  closingCents: onStatement(accountId, typed.closingCents),
})

const ABOUT_CARDS = html`On a credit card, type what you <b>owe</b> as a positive number. The signs are handled for you.`

export async function startForm(before: Listed[], accountId?: number, through?: string): Promise<number | null> {
  const accounts = state.accounts.filter((account) => account.cash_like || account.type === 'liability')
  const lastOf = (account: number) => before.find(({ account_id }) => account_id === account)
  const imported = (await apiIfMay('import:batches')) ?? []
  // Of cards, some files tell what is owed, and others what is there.
  const toldOf = (account: number) =>
    accountsOf('asset').some(({ id }) => id === account)
      ? imported.findLast(
          ({ account_id, ended_month, ended_cents }) =>
            account_id === account &&
            ended_cents !== null &&
            ended_month !== null &&
            (through ? ended_month === through : ended_month > (lastOf(account)?.statement_date ?? '')),
        )
      : undefined
  const account = selectField('Account', byId(accounts), accountId ?? usualBank()?.id)
  const typed = {
    accountId: account,
    statementDate: dateField('Statement date', through),
    openingCents: amountField('Opening balance', 0, { blank: 0 }),
    closingCents: amountField('Closing balance', 0, { blank: 0 }),
  }
  // The opening balance is the closing balance of the last reconciliation, and the file of the next month may tell its own.
  const goOn = () => {
    const told = toldOf(account.value)
    typed.openingCents.value = onStatement(account.value, lastOf(account.value)?.closing_cents ?? 0)
    typed.closingCents.value = told?.ended_cents ?? 0
    typed.statementDate.value = told?.ended_month ?? through ?? today()
  }
  goOn()
  account.whenChanged(goOn)
  return form({
    title: 'Start a reconciliation',
    body: html`<div class="row2">${typed.accountId} ${typed.statementDate}</div>
      <div class="row2">${typed.openingCents} ${typed.closingCents}</div>
      ${note(ABOUT_CARDS)}`,
    yes: 'Start',
    submit() {
      const statement = read(typed)
      return api('recon:start', { ...inBooks(statement.accountId, statement), ticksBeginning: true })
    },
    done: 'Started. Tick what your statement shows.',
  })
}
startForm.comesTo = 'recon:start' as const

/** Corrects the open reconciliation, which keeps its ticks. */
export async function correctForm({ id, account_id, ...was }: Listed): Promise<void> {
  const typed = {
    statementDate: dateField('Statement date', was.statement_date),
    openingCents: amountField('Opening balance', onStatement(account_id, was.opening_cents), { blank: 0 }),
    closingCents: amountField('Closing balance', onStatement(account_id, was.closing_cents), { blank: 0 }),
  }
  const edit = editing(() => inBooks(account_id, read(typed)), typed)
  await form({
    title: 'What the statement says',
    body: html`${typed.statementDate}
      <div class="row2">${typed.openingCents} ${typed.closingCents}</div>
      ${note(ABOUT_CARDS)}`,
    yes: 'Save',
    submit: () => edit.save((changes) => api('recon:correct', { id, ...changes, ticksBeginning: true })),
    done: 'Saved. Your ticks are still there.',
  })
}
correctForm.comesTo = 'recon:correct' as const
