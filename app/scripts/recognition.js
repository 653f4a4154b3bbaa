// `npm run recognition`: measures how well the program recognises what the bank's rows belong to, on five times three
// months of each business in `app/test/recognition`. `npm test` does that with a few.
// `npm run recognition -- 20 choir` lives 20 times through the months of the choir alone. In place of a name, it takes a
// file with other businesses.
import { runLongTest } from './long-test.js'

const [seeds = '5', ...names] = process.argv.slice(2)
if (!(Number(seeds) > 0)) {
  console.error('This takes how many times to live through the months, and a business: npm run recognition -- 20 choir')
  process.exit(1)
}
runLongTest('app/test/recognition', { RECOGNITION_SEEDS: seeds, RECOGNITION_OF: names.join(' ') })
