/** Judges what the program says of a bank row by what is true. */
import { value } from '../../src/core/ledger/books'
import { sumOf } from '../../src/core/ledger/money'
import { daysApart } from './days'
import { type Office, owed } from './keeping'
import { expectedFor, type Movement } from './movements'
import type { Row } from './review'

/**
 * - `right`: The row says what it is, or that it is new. Where nobody could tell two things apart, such as two invoices
 *   of one customer over the same sum, either is right.
 * - `asked`: The program does not know, but asks before the row is posted, with a doubt that fits.
 * - `counted twice`: Money that the books have or expect is posted as new, without a question that fits.
 * - `hidden`: Money that the books lack is said to be in them.
 * - `wrong one`: The row is given to somebody else's document or payment.
 * - `needless`: Money is new, but a question was asked.
 * - `misled`: Money is new, and goes in one press to an account where it does not belong.
 */
export const VERDICTS = ['right', 'asked', 'counted twice', 'hidden', 'wrong one', 'needless', 'misled'] as const
export type Verdict = (typeof VERDICTS)[number]

/** What the program says of a row, and what it asks before the row is posted as new money. */
export interface Said {
  belongsTo: Row['belongsTo']
  doubts: string[]
}

type Answer = NonNullable<Row['belongsTo']>

interface Asked extends Said {
  /**
   * What was said wrongly of earlier rows. It may be said of the next one as soon as the first has been posted. That is the
   * same mistake, so it counts once.
   */
  refuted: Set<string>
  /** The last day that the bank has told of. */
  through: string
}

export async function verdictOn(office: Office, movement: Movement, asked: Asked): Promise<Verdict> {
  const { belongsTo, doubts, refuted, through } = asked
  if (!belongsTo) {
    if (isKnown(movement)) return doubts.some((doubt) => fits(office, movement, doubt)) ? 'asked' : 'counted twice'
    if (!doubts.length) return 'right'
    return office.movements.some((other) => isKnown(other) && couldBe(movement, other)) ? 'asked' : 'needless'
  }
  if (isTrue(movement, belongsTo)) return 'right'
  if (isWritten(office, movement, belongsTo)) {
    if (isAsGood(office, movement, belongsTo, through)) return 'right'
    if (await paysAsMuch(office, movement, belongsTo)) return 'right'
  }
  const { kind, ids, entryId, isInBooks } = belongsTo
  const claim = [kind, ...ids, entryId].join(' ')
  if (refuted.has(claim) && !isKnown(movement)) return 'needless'
  refuted.add(claim)
  return isInBooks && !movement.entries ? 'hidden' : 'wrong one'
}

/** Whether the books have a movement's money, or expect it. */
const isKnown = (movement: Movement): boolean => Boolean(movement.entries ?? expectedFor(movement))

/** The entries that an answer names. */
const entriesIn = ({ kind, ids, entryId }: Answer): number[] =>
  entryId !== null ? [entryId] : kind === 'payments' ? ids : []

/** Several invoices are named by a kind of their own. */
const kindOf = ({ kind }: Answer): string => (kind === 'invoices' ? 'invoice' : kind)

/** Whether the answer names what the books have, or expect, of a movement. */
export function isTrue(movement: Movement, answer: Answer): boolean {
  if (answer.isInBooks) {
    const named = entriesIn(answer)
    return named.length > 0 && named.every((id) => movement.entries?.includes(id))
  }
  const expected = expectedFor(movement)
  const isAll = expected?.ids.length === answer.ids.length && answer.ids.every((id) => expected.ids.includes(id))
  return expected?.kind === kindOf(answer) && isAll
}

/**
 * Whether nobody could tell the row from what the answer names, since that is true of another movement. Then each row can
 * be either, if the other one will still find what is left for it.
 */
function isAsGood({ movements }: Office, movement: Movement, answer: Answer, through: string): boolean {
  const { isInBooks } = answer
  if (movement.tellsOther && !movement.entries && !isInBooks) return false
  return movements.some((other) => {
    if (isPartOf(other, movement, answer)) return true
    if (!isTrue(other, answer) || !couldBe(movement, other)) return false
    if (!movement.entries) return true
    // What the books have comes first, unless the bank has told of both.
    return (isInBooks || other.shown <= through) && areDaysAlike(movement, other, isInBooks)
  })
}

/** Nobody pays a document that is not written yet. */
const isWritten = ({ papers }: Office, { shown }: Movement, answer: Answer): boolean =>
  answer.isInBooks ||
  papers.every(({ kind, id = 0, issued }) => kind !== kindOf(answer) || !answer.ids.includes(id) || issued <= shown)

/** Whether a row could as well be of another movement that no row has been taken for yet. */
const couldBe = (movement: Movement, other: Movement): boolean =>
  other !== movement && !other.isTold && other.amount === movement.amount && !isToldApart(movement, other)

/** Whether the bank's text and the books together tell two movements apart. */
function isToldApart(movement: Movement, other: Movement): boolean {
  if (movement.tellsNumber) return true
  if (movement.cheque !== other.cheque && (isNumbered(movement) || isNumbered(other))) return true
  const isNamedApart = movement.nameFor(other.party) !== movement.nameFor(movement.party)
  return isNamedApart && (isNamedInBooks(movement) || isNamedInBooks(other))
}

/** Payments of documents are recorded with the number of their cheque. */
const isNumbered = ({ cheque, papers, entries }: Movement): boolean =>
  cheque !== '' && papers.length > 0 && entries !== undefined

/** What is typed may say only what it was for, such as "Rent March". */
const isNamedInBooks = ({ papers, stream }: Movement): boolean =>
  papers.length > 0 || !stream.memo || stream.memo.includes('{name}')

/** Days by which two movements may be apart before the day alone tells which one a row is. */
const DAYS_ALIKE = 7

/** Whether the days fit about as well if two rows change places. */
function areDaysAlike(movement: Movement, other: Movement, isInBooks: boolean): boolean {
  const apart = (row: Movement, entry: Movement) => daysApart(row.shown, entry.dated)
  const asItIs = apart(movement, movement) + (isInBooks ? apart(other, other) : 0)
  const changed = apart(other, movement) + (isInBooks ? apart(movement, other) : 0)
  return changed <= asItIs + DAYS_ALIKE
}

/**
 * Whether the answer is a payment of the same party over the same sum, which the bank will show in one sum with others.
 * They come to the same with this one.
 */
const isPartOf = (other: Movement, movement: Movement, { entryId }: Answer): boolean =>
  entryId !== null &&
  !other.isTold &&
  other.entries?.includes(entryId) === true &&
  other.party === movement.party &&
  movement.entries?.length === 1 &&
  !isToldApart(movement, other) &&
  daysApart(movement.dated, other.dated) <= DAYS_ALIKE

/** Whether a row pays some of several documents of one party that come to the same, and does not say which. */
async function paysAsMuch(office: Office, movement: Movement, answer: Answer): Promise<boolean> {
  const expected = expectedFor(movement)
  if (answer.isInBooks || expected?.kind !== kindOf(answer) || movement.tellsNumber) return false
  const isSlip = expected.kind === 'deposit'
  const named = office.papers.filter(({ kind, id = 0, paymentId = 0 }) =>
    isSlip ? answer.ids.includes(paymentId) : kind === expected.kind && answer.ids.includes(id),
  )
  if (named.some(({ party }) => movement.nameFor(party) !== movement.nameFor(movement.party))) return false
  const sums = isSlip ? named.map(({ paid }) => paid) : await Promise.all(named.map((paper) => owed(office, paper)))
  const total = sumOf(sums, Number)
  const isPart = movement.papers.some(({ paid, total }) => paid < total)
  const paid = sumOf(movement.papers, (paper) => paper.paid)
  return isPart ? total >= paid : total === paid
}

/**
 * Whether a doubt makes a person think of what is true: it names whoever has paid or was paid, the number of a document,
 * the entry, or what was typed in the books. Where the bank's text tells nobody, anybody else who could have paid will do.
 * Or the doubt names nobody, or says that there are others, and speaks of what the books have, or expect.
 */
function fits({ db, movements }: Office, movement: Movement, doubt: string): boolean {
  const stateOf = (other: Movement) => expectedFor(other)?.kind ?? Boolean(other.entries)
  const alike = movements.filter(
    (other) =>
      stateOf(other) === stateOf(movement) &&
      couldBe(movement, other) &&
      (!movement.entries || areDaysAlike(movement, other, true)),
  )
  const entries = [movement, ...alike].flatMap((each) => each.entries ?? [])
  if (movement.run && doubt.includes(`pay run of ${movement.run.payDate}`)) return true
  const [, entryId] = /^Entry #(\d+) /.exec(doubt) ?? []
  if (entryId) return entries.includes(Number(entryId))
  const memos = entries.map((id) => value<string>(db, 'SELECT memo FROM journal_entries WHERE id = ?', id))
  const names = [movement, ...alike, ...movement.papers].map(({ party }) => party)
  const numbers = movement.papers.map(({ number }) => number)
  if ([...names, ...numbers, ...memos].some((name) => name && doubt.includes(name))) return true
  // This is about the account, and not about the money.
  if (doubt.includes(' every time before')) return false
  const namesOnly = movements.some(({ party }) => doubt.includes(party)) && !/\b(others?|more)\b/.test(doubt)
  return !namesOnly && (movement.entries ? BOOKED : EXPECTED).test(doubt)
}

const BOOKED = /\b(entry|entries|books|recorded)\b/i
const EXPECTED = /\b(invoices?|bills?|owes?|banked|pay run|taken from there)\b/i
