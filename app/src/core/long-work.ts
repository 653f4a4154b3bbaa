/** Every work that takes long, by its name. This is the program of the threads that `inBackground` starts. */
import { parentPort, workerData } from 'node:worker_threads'
import { copyThrough } from './backups/packing'
import { sealFile } from './backups/sealing'
import { unsealFile } from './backups/unsealing'
import { checkCopy } from './folder/backup-check'
import { writeCopy } from './folder/books-copy'
import { takeFreePlace } from './folder/files'
import { readReport } from './long-reports'

const works = { checkCopy, copyThrough, readReport, sealFile, takeFreePlace, unsealFile, writeCopy }

export type LongWork = typeof works

const { name, given }: { name: keyof LongWork; given: never[] } = workerData
const work: (...given: never[]) => unknown = works[name]
try {
  parentPort?.postMessage(await work(...given))
} catch (error) {
  // SQLite's own kind of error would arrive without its sentence.
  throw Object.assign(new Error((error as Error).message), error)
}
