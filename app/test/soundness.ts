/** Checks that must hold for every company file, whatever has happened to it. */
import { type Books, rows } from '../src/core/ledger/books'

/**
 * The faults of a company file, as sentences: damage, lost references, unbalanced entries, and values of the wrong
 * type.
 */
export function unsound(db: Books): string[] {
  const unbalanced = rows<{ id: number }>(
    db,
    'SELECT entry_id AS id FROM journal_lines GROUP BY entry_id HAVING SUM(debit_cents) <> SUM(credit_cents)',
  )
  const columns = rows<{ place: string; name: string; type: string }>(
    db,
    `SELECT t.name AS place, c.name, c.type FROM sqlite_schema t JOIN pragma_table_info(t.name) c
     WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite_%'`,
  )
  const verdict = db.pragma('integrity_check', { simple: true })
  return [
    ...(verdict === 'ok' ? [] : [`the file is damaged: ${verdict}`]),
    ...(db.pragma('foreign_key_check') as object[]).map((lost) => `${JSON.stringify(lost)} refers to nothing`),
    ...unbalanced.map(({ id }) => `entry ${id} does not balance`),
    ...columns.flatMap(({ place, name, type }) =>
      rows<{ found: string }>(
        db,
        `SELECT DISTINCT quote(${name}) AS found FROM ${place}
         WHERE typeof(${name}) NOT IN ('null', ?) OR ${name} LIKE '%[object%' OR instr(${name}, char(0)) > 0`,
        type.toLowerCase(),
      ).map(({ found }) => `${place}.${name} holds ${found}`),
    ),
  ]
}
