/** Does business at full speed until it is killed, and tells of everything that the door has answered. */
import { writeSync } from 'node:fs'
import { openBusiness } from './business'
import { type Proof, proofOf } from './proof'

const tell = (proof: Proof) => writeSync(1, `${JSON.stringify(proof)}\n`)

const [folder = '', seed] = process.argv.slice(2)
let proof: Proof = { ids: {}, lines: [] }
// Nothing is promised yet: from here on it may be killed.
tell(proof)
const { db, happen } = await openBusiness(folder, Number(seed))
// The journal then moves into the file many times a second.
db.pragma('wal_autocheckpoint = 50')
proof = proofOf(db)
for (;;) {
  const failure = await happen()
  if (failure) throw new Error(failure)
  proof = proofOf(db, proof)
  tell(proof)
}
