/** Tells what became of a row, so that a person can judge whose mistake it is. */
import { plainMoney } from '../../src/core/ledger/money'
import type { Said, Verdict } from './judging'
import { expectedFor, type Movement } from './movements'
import type { Row } from './review'

/** Others of the same sum help to understand an answer. So many are told. */
const OTHERS_MAX = 4

interface Told {
  row: Row
  movement?: Movement
  said: Said
  verdict: Verdict
}

export function storyOf(movements: Movement[], { row, movement, said, verdict }: Told): string {
  const { belongsTo, doubts } = said
  const answer = belongsTo && `looks like ${belongsTo.name}${belongsTo.isInBooks ? ', in the books' : ''}`
  const alike = movements.filter((other) => other !== movement && !other.isTold && other.amount === row.amount_cents)
  return [
    verdict.toUpperCase(),
    `  the bank:   ${row.txn_date} ${row.description} ${plainMoney(row.amount_cents)}`,
    `  was said:   ${answer || doubts.join(' ') || 'new, no question'}`,
    `  is true:    ${movement ? described(movement) : 'the bank has told of this before'}`,
    ...alike.slice(0, OTHERS_MAX).map((other) => `  same sum:   ${described(other)}`),
  ].join('\n')
}

function described(movement: Movement): string {
  const { party, caused, shown, dated, papers, entries } = movement
  const documents = papers.map(
    ({ kind, number, issued, total }) => `${kind} ${number} of ${issued}, ${plainMoney(total)}`,
  )
  const expected = expectedFor(movement) ? 'the books expect it' : 'the books know nothing of it'
  const state = entries ? `the books have it as of ${dated}` : expected
  return [party, ...documents, `paid on ${caused}`, `shown on ${shown}`, state].join('; ')
}
