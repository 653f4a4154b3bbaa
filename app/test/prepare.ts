/** Runs before the tests: some drive the program as it is built, and its threads run only so. */
import { build } from '../scripts/build'

export default build
