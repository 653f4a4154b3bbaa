// `npm run year`: tests a whole year of a business with some 20,000 documents; `npm test` uses a few hundred.
// `npm run year -- 17` repeats the year with the seed 17.
import { runLongTest } from './long-test.js'

const [seed = String(Date.now() % 1_000_000)] = process.argv.slice(2)
if (!(Number(seed) >= 0)) {
  console.error('This takes the seed of a year to repeat: npm run year -- 17')
  process.exit(1)
}
console.log(`To repeat this year: npm run year -- ${seed}`)
runLongTest('app/test/year', { YEAR_SIZE: '1', YEAR_SEED: seed })
