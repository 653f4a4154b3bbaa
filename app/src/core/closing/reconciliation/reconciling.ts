/**
 * Compares an account with a statement: the person ticks each line that the statement shows, until the balances agree.
 */
import { now } from '../../dates'
import { centsFrom, dayFrom } from '../../input'
import { type AccountType, accountById } from '../../ledger/accounts'
import { type Books, change, insert, transact, update, value } from '../../ledger/books'
import { plainMoney } from '../../ledger/money'
import {
  existingReconciliation,
  isReconcilable,
  previousReconciliation,
  RECONCILABLE,
  type ReconciliationRow,
  reconciliationStatus,
} from './reconciliations'

/**
 * Converts a balance from a statement to the sign that the books use: a credit card's statement shows money owed
 * without a minus.
 */
export function fromStatement(accountType: AccountType, amountCents: number): number {
  const printed = centsFrom(amountCents, WHOLE_CENTS)
  return accountType === 'liability' ? 0 - printed : printed
}

const WHOLE_CENTS = 'Statement balances must be whole cents'
const NO_DAY = 'Statement date must be YYYY-MM-DD'

export interface NewReconciliation {
  accountId: number
  statementDate: string
  /** Both balances with the sign that the books use. */
  openingCents: number
  closingCents: number
  /** Whether to tick what the books had when the account's first statement began, in place of its opening balance. */
  ticksBeginning?: boolean | null
}

/** Starts a reconciliation, and returns its id. An account can have only one open at a time. */
export function startReconciliation(db: Books, asked: NewReconciliation): number {
  const account = accountById(db, asked.accountId)
  if (!account) throw new Error(`No account ${asked.accountId}`)
  const reconciliation = {
    account_id: account.id,
    statement_date: dayFrom(asked.statementDate, NO_DAY),
    opening_cents: centsFrom(asked.openingCents, WHOLE_CENTS),
    closing_cents: centsFrom(asked.closingCents, WHOLE_CENTS),
  }
  refuseSecond(db, account.id)
  return transact(db, () => {
    const id = insert(db, 'reconciliations', reconciliation)
    if (asked.ticksBeginning) tickBeginning(db, existingReconciliation(db, id))
    return id
  })
}

/**
 * Ticks the lines that a first statement's opening balance stands for, and makes that 0: otherwise every later statement
 * would still ask for them. What has moved in its own month is left to the person, unless the books only began then.
 */
function tickBeginning(db: Books, reconciliation: ReconciliationRow): void {
  const { id, account_id, statement_date, opening_cents } = reconciliation
  if (opening_cents === 0 || previousReconciliation(db, account_id, statement_date)) return
  const ticked = change(
    db,
    `WITH had AS (
       SELECT id, dated, ROW_NUMBER() OVER byDay AS place, SUM(debit_cents - credit_cents) OVER byDay AS cents
       FROM journal_lines l WHERE ${RECONCILABLE} WINDOW byDay AS (ORDER BY dated, id))
     INSERT OR IGNORE INTO cleared_lines (reconciliation_id, line_id)
     SELECT @id, id FROM had WHERE place <= (
       SELECT IFNULL(MAX(place) FILTER (WHERE dated < @month), MIN(place)) FROM had WHERE cents = @opening_cents)`,
    { ...reconciliation, month: statement_date.slice(0, 7) },
  )
  if (ticked) update(db, 'reconciliations', id, { opening_cents: 0 })
}

function refuseSecond(db: Books, accountId: number, besides = 0): void {
  const open = value<number>(
    db,
    "SELECT id FROM reconciliations WHERE account_id = ? AND status = 'open' AND id <> ?",
    accountId,
    besides,
  )
  if (open !== null) {
    throw new Error(`Reconciliation ${open} is already open for this account. Finish or discard it first.`)
  }
}

type Statement = Omit<NewReconciliation, 'accountId'>

/** What somebody has typed of a statement. */
export function statementAsGiven(db: Books, id: number): Statement {
  const { statement_date, opening_cents, closing_cents } = existingReconciliation(db, id)
  return { statementDate: statement_date, openingCents: opening_cents, closingCents: closing_cents }
}

/** Corrects what was mistyped of a statement. All ticks stay but those of lines after its date. */
export function correctStatement(db: Books, { id, ...asked }: { id: number } & Partial<Statement>): void {
  refuseFinished(existingReconciliation(db, id))
  const { statementDate, openingCents, closingCents } = { ...statementAsGiven(db, id), ...asked }
  const statement = {
    statement_date: dayFrom(statementDate, NO_DAY),
    opening_cents: centsFrom(openingCents, WHOLE_CENTS),
    closing_cents: centsFrom(closingCents, WHOLE_CENTS),
  }
  transact(db, () => {
    update(db, 'reconciliations', id, statement)
    change(
      db,
      `DELETE FROM cleared_lines WHERE reconciliation_id = ?
         AND line_id IN (SELECT id FROM journal_lines WHERE dated > ?)`,
      id,
      statement.statement_date,
    )
    if (asked.ticksBeginning) tickBeginning(db, existingReconciliation(db, id))
  })
}

function refuseFinished({ status }: ReconciliationRow): void {
  if (status === 'finalized') {
    throw new Error('That reconciliation is finished. Re-open it to change what is ticked.')
  }
}

/** Ticks or unticks a line. Repeating it changes nothing. */
export function setCleared(db: Books, reconciliationId: number, lineId: number, cleared: boolean | null = true): void {
  const reconciliation = existingReconciliation(db, reconciliationId)
  refuseFinished(reconciliation)
  if (!cleared) {
    change(db, 'DELETE FROM cleared_lines WHERE reconciliation_id = ? AND line_id = ?', reconciliation.id, lineId)
    return
  }
  if (!isReconcilable(db, reconciliation, lineId)) {
    throw new Error(
      'That line cannot be ticked here. It is of another account or a later date, or settled by another statement.',
    )
  }
  change(
    db,
    'INSERT OR IGNORE INTO cleared_lines (reconciliation_id, line_id) VALUES (?, ?)',
    reconciliation.id,
    lineId,
  )
}

/** Finishes a reconciliation, so that its lines cannot be ticked elsewhere. Returns the statement's date. */
export function finalizeReconciliation(db: Books, reconciliationId: number): string {
  const { reconciliation, difference, balanced } = reconciliationStatus(db, reconciliationId, { limit: 0 })
  if (!balanced) {
    throw new Error(
      `Still out by ${plainMoney(difference)}. A reconciliation has to balance before it can be finished.`,
    )
  }
  update(db, 'reconciliations', reconciliation.id, { status: 'finalized', finalized_at: now() })
  return reconciliation.statement_date
}

/** Re-opens a finished reconciliation, with its ticks. */
export function reopenReconciliation(db: Books, reconciliationId: number): void {
  const accountId = value<number>(db, 'SELECT account_id FROM reconciliations WHERE id = ?', reconciliationId)
  if (accountId === null) return
  refuseSecond(db, accountId, reconciliationId)
  update(db, 'reconciliations', reconciliationId, { status: 'open', finalized_at: null })
}

/** Deletes an unfinished reconciliation with its ticks. The journal does not change. */
export function discardReconciliation(db: Books, reconciliationId: number): true {
  const { id, status } = existingReconciliation(db, reconciliationId)
  if (status === 'finalized') {
    throw new Error(
      'That reconciliation is finished, and stays on record. Only one that is still open can be discarded.',
    )
  }
  transact(db, () => {
    change(db, 'DELETE FROM cleared_lines WHERE reconciliation_id = ?', id)
    change(db, 'DELETE FROM reconciliations WHERE id = ?', id)
  })
  return true
}
