/** SQL for columns that repeat what other rows say: `derived` in the declaration of a table. */

/** The ids in a column, which has a JSON list of them, that belong to a row of that table. */
export const idsIn = (column: string, table: string): string =>
  `SELECT json_group_array(value) FROM json_each(IIF(json_valid(${column}), ${column}, '[]'))
   WHERE value IN (SELECT id FROM ${table})`

const TAKEN_BACK = 'SELECT reverses_id FROM journal_entries WHERE reverses_id IS NOT NULL'

/** Whether money was taken back: its entry must have been as well. */
export const VOIDED = `SELECT voided = 1 AND entry_id IN (${TAKEN_BACK})`

/** The status of a document. It is only void if its entry was taken back, and otherwise has this status still. */
export const voidOr = (status: string): string =>
  `SELECT IIF(status = 'void' AND entry_id IS NOT NULL AND entry_id NOT IN (${TAKEN_BACK}), '${status}', status)`
