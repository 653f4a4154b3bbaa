/**
 * A program with random events at full speed, until it is killed. After each event it reports what the books contain.
 */
import { writeSync } from 'node:fs'
import { openBusiness } from './business'
import { type Proof, proofOf } from './proof'

const pause = new Int32Array(new SharedArrayBuffer(4))

/** Reports before anything else happens. On a busy computer, the test may first have to read earlier reports. */
function tell(proof: Proof): void {
  let left = Buffer.from(`${JSON.stringify(proof)}\n`)
  while (left.length > 0) {
    try {
      left = left.subarray(writeSync(1, left))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') throw error
      Atomics.wait(pause, 0, 0, 1)
    }
  }
}

const PAPERWORK_EVERY = 15

const [folder = '', seed] = process.argv.slice(2)
let proof: Proof = { ids: {}, lines: [], papers: [] }
// From this message on, the test may kill the program.
tell(proof)
const { db, by, happen, doPaperwork } = await openBusiness(folder, Number(seed))
// Makes SQLite write its journal into the file many times a second.
db.pragma('wal_autocheckpoint = 50')
proof = proofOf(db, folder)
for (;;) {
  const failure = await (by.below(PAPERWORK_EVERY) ? happen() : doPaperwork())
  if (failure) throw new Error(failure)
  proof = proofOf(db, folder, proof)
  tell(proof)
}
