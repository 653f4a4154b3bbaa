/** Runs once before the window tests: they drive the program as it is built. */
import { build } from '../../scripts/build'

export default build
