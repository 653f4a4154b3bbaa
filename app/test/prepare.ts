/** Builds the program before the tests, since some of them run it, and its threads exist only when built. */
import { build } from '../scripts/build'

export default build
