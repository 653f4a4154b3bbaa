/** Prints documents to PDF and files them in the company folder, where people find them without the program. */
import { join } from 'node:path'
import { replaceFile } from '../core/folder/files'
import type { Engine } from './engine'

export interface Saving {
  /** Opens the file at once. */
  open?: boolean | null
}

export interface FiledPage extends Saving {
  html: string
  /** Relative to the company folder, with slashes. */
  relPath: string
  /** Notes on the document where its page is. */
  record?: () => void
}

export async function filePage(engine: Engine, { html, relPath, record, open }: FiledPage) {
  const { db, dir } = engine.requireCompany()
  const absPath = join(dir, relPath)
  const pdf = await engine.host.renderPdf(html)
  // Another company may have been opened while the page was printed.
  if (!db.open) throw new Error('The company was closed before its page was printed. Open it and save the page again.')
  await replaceFile(absPath, pdf)
  record?.()
  if (open) engine.host.reveal(absPath)
  return { relPath, absPath }
}
