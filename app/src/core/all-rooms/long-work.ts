/** All work that takes long, by name. This file is the program of the threads that `inBackground` starts. */
import { parentPort } from 'node:worker_threads'
import { copyThrough } from '../backups/packing'
import { stretchSecret } from '../backups/sealed-keys'
import { sealFile } from '../backups/sealing'
import { unsealFile } from '../backups/unsealing'
import { readStatementFile } from '../bank-statements/held-files'
import { prepareCopy } from '../closing/accountant/copy-cutting'
import { checkCopy, countEntriesOf } from '../folder/backup-check'
import { writeCopy } from '../folder/books-copy'
import { takeFreePlace } from '../folder/files'
import { keepBeside } from '../folder/old-files'
import { qbSources } from '../migration/exported/exported-files'
import { readTableText } from '../table-files/table-text'
import { readReport } from './long-reports'
import { takeOver, takeOverBackup, takeOverToLook } from './taking-over'

const works = {
  checkCopy,
  copyThrough,
  countEntriesOf,
  keepBeside,
  prepareCopy,
  qbSources,
  readReport,
  readStatementFile,
  readTableText,
  sealFile,
  stretchSecret,
  takeFreePlace,
  takeOver,
  takeOverBackup,
  takeOverToLook,
  unsealFile,
  writeCopy,
}

export type LongWork = typeof works

/**
 * The result of a work, or its error as a plain object: SQLite's own errors would lose their message on the way from
 * the thread.
 */
export interface Outcome {
  answer?: unknown
  failure?: { message: string }
}

parentPort?.on('message', async ({ name, given }: { name: keyof LongWork; given: never[] }) => {
  const outcome = await outcomeOf(works[name], given)
  parentPort?.postMessage(outcome)
  // The thread may wait for long now. `npm start` lets it clear its garbage first, since all threads share one memory.
  globalThis.gc?.()
})

async function outcomeOf(work: (...given: never[]) => unknown, given: never[]): Promise<Outcome> {
  try {
    return { answer: await work(...given) }
  } catch (error) {
    return { failure: { ...(error as Error), message: (error as Error).message } }
  }
}
