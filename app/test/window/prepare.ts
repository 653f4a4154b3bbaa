/** Runs once before the window tests: the program is built, and there is a screen for its window. */
import { build } from '../../scripts/build'
import { ensureDisplay } from '../../scripts/display'

export default async function prepare() {
  await Promise.all([build(), ensureDisplay()])
}
