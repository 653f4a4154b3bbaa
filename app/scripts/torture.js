// `npm run torture`: kills the program 500 times while it works, and checks each time that the books are intact.
// `npm run torture -- 2000 17` kills the program 2000 times, and repeats the run with the seed 17.
import { runLongTest } from './long-test.js'

const [kills = '500', seed = String(Date.now() % 1_000_000)] = process.argv.slice(2)
if (!(Number(kills) > 0 && Number(seed) >= 0)) {
  console.error('This takes the number of kills, and the seed of a run to repeat: npm run torture -- 500 17')
  process.exit(1)
}
console.log(`${kills} kills. To repeat them: npm run torture -- ${kills} ${seed}`)
runLongTest('app/test/torture', { TORTURE_KILLS: kills, TORTURE_SEED: seed })
