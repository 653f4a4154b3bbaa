/** Checks that every filed document is still where it was put, and unchanged. */
import { stat } from 'node:fs/promises'
import { shaOfFile } from '../fingerprint'
import { asSpelledIn, isInside } from '../folder/files'
import { type Books, rows } from '../ledger/books'
import type { DocumentRow } from './filing'

export interface Verification {
  checked: number
  missing: DocumentRow[]
  altered: DocumentRow[]
  ok: boolean
}

export async function verifyDocuments(db: Books, companyDir: string): Promise<Verification> {
  const filed = rows<DocumentRow>(db, "SELECT * FROM documents WHERE rel_path <> '' ORDER BY id")
  const missing: DocumentRow[] = []
  const altered: DocumentRow[] = []
  for (const document of filed) {
    const path = asSpelledIn(companyDir, document.rel_path)
    const found = await stat(path).catch(() => null)
    if (!found || !isInside(companyDir, path)) missing.push(document)
    else if (found.size !== document.bytes || (await shaOfFile(path)) !== document.sha256) altered.push(document)
  }
  return { checked: filed.length, missing, altered, ok: !missing.length && !altered.length }
}
