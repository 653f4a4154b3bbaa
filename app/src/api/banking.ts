/** The operations of banking: statements that are imported, and what a person decides about their rows. */
import { ignoreBankRow, postBankRow, restoreBankRow } from '../core/banking/deciding'
import { chooseOfxStatement, commitStatement, pickStatement, previewStatement } from '../core/banking/held-files'
import { importBatches, importQueue, listBankRows } from '../core/banking/review-queue'
import { type Engine, onBooks } from './engine'

export const banking = {
  /** Lets the person choose a statement; null when they cancel. */
  async 'import:pick'(engine: Engine) {
    const { db } = engine.requireCompany()
    const [path] =
      (await engine.host.chooseFiles({
        title: 'Choose a statement to import',
        extensions: ['csv', 'txt', 'tsv', 'xlsx', 'ofx', 'qfx'],
      })) ?? []
    return path === undefined ? null : pickStatement(db, path)
  },
  'import:ofxStatement': onBooks(chooseOfxStatement),
  'import:preview': onBooks(previewStatement),
  'import:commit': onBooks(commitStatement),
  'import:rows': onBooks(listBankRows),
  'import:batches': onBooks(importBatches),
  'import:queue': onBooks((db) => importQueue(db)),
  'import:post': onBooks(postBankRow),
  'import:ignore': onBooks(ignoreBankRow),
  'import:restore': onBooks(restoreBankRow),
}
