/**
 * A program with random events at full speed, until it is killed. After each event it reports what the books contain.
 */
import { writeSync } from 'node:fs'
import { openBusiness } from './business'
import { type Proof, proofOf } from './proof'

const tell = (proof: Proof) => writeSync(1, `${JSON.stringify(proof)}\n`)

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
