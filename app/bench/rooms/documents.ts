/** Attaches a document to every eighth entry that was typed by hand. */
import { type Books, change } from '../../src/core/ledger/books'
import { A_MOMENT, type Place, type Readings, type Write } from '../room'
import { LAST_YEAR } from '../years'

/** Writes the rows directly, which is much faster than attaching each document. */
export function settle(db: Books): void {
  change(
    db,
    `INSERT INTO documents (sha256, kind, original_name, rel_path, bytes, dated_on)
     SELECT 'paper ' || id, 'receipt', 'Paper receipt', '', 0, entry_date FROM journal_entries
     WHERE id % 8 = 0 AND source = 'manual'`,
  )
  change(
    db,
    `INSERT INTO document_links (document_id, target_type, target_id)
     SELECT id, 'entry', CAST(SUBSTR(sha256, 7) AS INTEGER) FROM documents`,
  )
}

export const readings: Readings = {
  'docs:for': { payload: { targetType: 'entry', targetId: 8 } },
  'docs:missing': { payload: { ...LAST_YEAR, limit: 200 }, atMost: A_MOMENT },
}

export function writes({ ask }: Place): Write[] {
  let scanned = 0
  const receipt = () => ({
    filename: 'receipt.png',
    base64: Buffer.from(`A receipt ${scanned++}`).toString('base64'),
    targetType: 'entry' as const,
    targetId: 1,
  })
  return [{ what: 'A receipt, attached', work: () => ask('docs:attachBytes', receipt()) }]
}
